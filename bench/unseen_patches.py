#!/usr/bin/env python3
"""How well do profiles know colours that were not measured?

Charts of printers, scanners, cameras and displays lose a fifth of their patches, each of five fifths in turn. A profile is
made of the others, and says what the missing ones look like; the true colours judge it (CIEDE2000). What is measured has
noise in some rows. argyll's colprof does the same with several settings, of which the best counts. It is slow, so its
answers stay in a file.

  bench/unseen_patches.py [--library FILE] [--results FILE] [--colprof JOBS] [ROW ...]

--colprof JOBS first computes what the results lack, with that many jobs at once. A ROW is the beginning of a name.
Needs the packages argyll, argyll-ref, colord-data and liblcms2-utils.
"""
import argparse, concurrent.futures, ctypes, functools, itertools, json, math, os, random, re, subprocess, sys, tempfile

REFERENCES = '/usr/share/color/argyll/ref/'
PRESS = '/usr/share/color/icc/FOGRA39L.ti3'
FOLDS = 5
D50 = (96.42, 100, 82.49)
BRADFORD = ((0.8951, 0.2664, -0.1614), (-0.7502, 1.7135, 0.0367), (0.0389, -0.0685, 1.0296))


def multiply(matrix, v):
    return [sum(a * b for a, b in zip(row, v)) for row in matrix]


def invert(m):
    (a, b, c), (d, e, f), (g, h, i) = m
    det = a * (e * i - f * h) - b * (d * i - f * g) + c * (d * h - e * g)
    return [[x / det for x in row] for row in ((e * i - f * h, c * h - b * i, b * f - c * e),
                                               (f * g - d * i, a * i - c * g, c * d - a * f),
                                               (d * h - e * g, b * g - a * h, a * e - b * d))]


def to_lab(xyz, white=D50):
    x, y, z = (t ** (1 / 3) if t > 216 / 24389 else (24389 / 27 * t + 16) / 116
               for t in (max(a / b, 0) for a, b in zip(xyz, white)))
    return 116 * y - 16, 500 * (x - y), 200 * (y - z)


def to_xyz(lab, white=D50):
    y = (lab[0] + 16) / 116
    return [w * (t ** 3 if t > 6 / 29 else (116 * t - 16) * 27 / 24389)
            for t, w in zip((y + lab[1] / 500, y, y - lab[2] / 200), white)]


def delta(p, q):
    """CIEDE2000"""
    mean = (math.hypot(p[1], p[2]) + math.hypot(q[1], q[2])) / 2
    g = 1.5 - 0.5 * math.sqrt(mean ** 7 / (mean ** 7 + 25 ** 7))
    c1, c2 = math.hypot(g * p[1], p[2]), math.hypot(g * q[1], q[2])
    h1, h2 = (math.degrees(math.atan2(v[2], g * v[1])) % 360 for v in (p, q))
    turn = 0 if c1 * c2 == 0 else (h2 - h1 + 180) % 360 - 180
    dl, dc, dh = q[0] - p[0], c2 - c1, 2 * math.sqrt(c1 * c2) * math.sin(math.radians(turn / 2))
    hue = h1 + h2 if c1 * c2 == 0 else (h1 + turn / 2) % 360
    cos = lambda degrees: math.cos(math.radians(degrees))
    t = 1 - .17 * cos(hue - 30) + .24 * cos(2 * hue) + .32 * cos(3 * hue + 6) - .2 * cos(4 * hue - 63)
    c, l = (c1 + c2) / 2, (p[0] + q[0]) / 2 - 50
    sl, sc, sh = 1 + .015 * l * l / math.sqrt(20 + l * l), 1 + .045 * c, 1 + .015 * c * t
    rt = -2 * math.sqrt(c ** 7 / (c ** 7 + 25 ** 7)) * math.sin(
        math.radians(60 * math.exp(-((hue - 275) / 25) ** 2)))
    return math.sqrt((dl / sl) ** 2 + (dc / sc) ** 2 + (dh / sh) ** 2 + rt * dc / sc * dh / sh)


def read_table(path, names):
    text = open(path).read()
    fields = re.search(r'BEGIN_DATA_FORMAT\s(.*?)END_DATA_FORMAT', text, re.S)[1].split()
    rows = re.search(r'BEGIN_DATA\s(.*?)END_DATA', text, re.S)[1].strip().splitlines()
    places = [fields.index(name) for name in names]
    return [[float(row.split()[i]) for i in places] for row in rows]


# The devices: each chart is a list of (device values from 0 to 100, XYZ).

def scan(xyz, gamma):
    """What a scanner or a camera sees. Its filters are not quite those of the eye."""
    see = ((.0275, -.0078, -.0042), (-.0075, .0172, .0007), (.0008, -.0021, .0137))
    r, g, b = multiply(see, xyz)
    r, g, b = r + .2 * g + .05 * b, g + .1 * r + .1 * b, b + .1 * g + .01 * r
    light = (r - .05 * r * (g - b), g + .04 * g * (r - b), b - .05 * b * (r - g))
    return [100 * (.003 + .55 * v) ** (1 / gamma) for v in light]


def read_target():
    return read_table(REFERENCES + 'CMP_Digital_Target-4.cie', ('XYZ_X', 'XYZ_Y', 'XYZ_Z'))


def read_color_checker():
    return [to_xyz(lab) for lab in read_table(REFERENCES + 'ColorChecker.cie', ('LAB_L', 'LAB_A', 'LAB_B'))]


def show(rgb, kind):
    """What a display shows: no two channels have the same tones, and each takes a little from the others."""
    gamma = ((2.2, 2.25, 2.1), (1.8, 1.85, 1.9), (2.4, 2.3, 2.2))[kind]
    bend = (0, .25, -.1)[kind]
    v = [c / 100 for c in rgb]
    light = [(c + bend * c * (1 - c) * (c - .4)) ** g for c, g in zip(v, gamma)]
    total = sum(light)
    light = [c * (1 - (.01, .03, .015)[kind] * (total - c)) for c in light]
    colorants = (((41.2, 35.8, 18.0), (21.3, 71.5, 7.2), (1.9, 11.9, 95.0)),
                 ((48.7, 26.6, 19.8), (22.9, 69.2, 7.9), (0.0, 4.5, 104.4)),
                 ((57.7, 18.6, 18.8), (29.7, 62.7, 7.5), (2.7, 7.1, 99.1)))[kind]
    return [a + b for a, b in zip(multiply(colorants, light), (.2, .2, .27))]


def make_display_chart(kind):
    steps = [0, 10, 20, 30, 40, 50, 60, 70, 80, 90, 100]
    colors = [(a, b, c) for a in (0, 50, 100) for b in (0, 50, 100) for c in (0, 50, 100)]
    colors += [(s, s, s) for s in steps]
    colors += [tuple(s if i == c else 0 for i in range(3)) for c in range(3) for s in steps]
    colors = list(dict.fromkeys(colors))
    dice = random.Random(kind)
    while len(colors) < 110:
        colors.append(tuple(round(dice.uniform(0, 100), 2) for _ in range(3)))
    return [(color, show(color, kind)) for color in colors]


def add_noise(chart, amount, seed):
    dice, result = random.Random(seed), []
    white = max((xyz for _, xyz in chart), key=lambda xyz: xyz[1])
    for device, xyz in chart:
        lab = to_lab(xyz, white)
        noisy = [v + dice.gauss(0, amount * part) for v, part in zip(lab, (.6, 1, 1))]
        result.append((device, to_xyz(noisy, white)))
    return result


def split(chart, noise, fold, fixed=0):
    """Chart to measure, chart to judge by. The first `fixed` patches are always measured."""
    order = list(range(fixed, len(chart)))
    random.Random(7).shuffle(order)
    unseen = set(order[fold::FOLDS])
    measured = add_noise(chart, noise, fold) if noise else chart
    return ([p for i, p in enumerate(measured) if i not in unseen], [chart[i] for i in sorted(unseen)])


def scanner(gamma, noise):
    chart = [(scan(xyz, gamma), xyz) for xyz in read_target()]
    chart.sort(key=lambda patch: -patch[1][1])
    return lambda fold: split(chart, noise, fold, 1)


def camera(gamma, noise):
    chart = [(scan(xyz, gamma), xyz) for xyz in read_color_checker()]
    others = [(scan(xyz, gamma), xyz) for xyz in read_target()]
    return lambda fold: (add_noise(chart, noise, fold), others[fold::FOLDS])


def display(noise):
    def make(fold):
        chart = make_display_chart(fold % 3)
        ends = [p for p in chart if set(p[0]) <= {0, 100}]
        return split(ends + [p for p in chart if p not in ends], noise, fold, len(ends))
    return make


def printer(noise, patches=None):
    names = ('CMYK_C', 'CMYK_M', 'CMYK_Y', 'CMYK_K', 'XYZ_X', 'XYZ_Y', 'XYZ_Z')
    chart = [(row[:4], row[4:]) for row in read_table(PRESS, names)]
    unique = {tuple(device): (device, xyz) for device, xyz in reversed(chart)}
    chart = sorted(unique.values(), key=lambda patch: set(patch[0]) - {0, 100} != set())
    solids = sum(set(device) <= {0, 100} for device, _ in chart)
    if not patches:
        return lambda fold: split(chart, noise, fold, solids)

    def few(fold):
        order = list(range(solids, len(chart)))
        random.Random(fold).shuffle(order)
        count = patches - solids
        return add_noise(chart[:solids] + [chart[i] for i in order[:count]], noise, fold), [chart[i] for i in order[count:]]
    return few


# Where the inks of a synthetic press take light away: centre and width in nm, density.
INKS = {'C': ((640, 55, 1.7), (560, 60, .35)), 'M': ((535, 38, 1.6), (430, 40, .35)), 'Y': ((430, 42, 1.5), (400, 20, .3)),
        'K': ((550, 400, 1.75),), 'O': ((470, 55, 1.6), (400, 40, .5)), 'G': ((640, 50, 1.5), (430, 30, 1.0))}
WAVES = range(400, 701, 20)


def bell(wave, centre, below, above):
    return math.exp(-((wave - centre) / (below if wave < centre else above)) ** 2 / 2)


@functools.cache
def get_observer():
    """XYZ for the light of each wave, D50 for all of it."""
    eye = [(1.056 * bell(w, 599.8, 37.9, 31) + .362 * bell(w, 442, 16, 26.7) - .065 * bell(w, 501.1, 20.4, 26.2),
            .821 * bell(w, 568.8, 46.9, 40.5) + .286 * bell(w, 530.9, 16.3, 31.1),
            1.217 * bell(w, 437, 11.8, 36) + .681 * bell(w, 459, 26, 13.8)) for w in WAVES]
    return [[d * row[i] / sum(r[i] for r in eye) for row in eye] for i, d in enumerate(D50)]


@functools.cache
def get_overprints(inks):
    """For each set of inks on top of each other the light that they leave, as dots mix it. Later inks stick less."""
    result = []
    for mask in range(1 << len(inks)):
        density, on_top = [.06] * len(WAVES), 1
        for i, ink in enumerate(inks):
            if mask >> i & 1:
                density = [d + on_top * (.02 + sum(a * bell(w, c, s, s) for c, s, a in INKS[ink])) for d, w in zip(density, WAVES)]
                on_top *= .88
        result.append([(.006 + .985 * 10 ** -d) ** (1 / 1.8) for d in density])
    return result


def print_inks(inks, device):
    shares = [1]
    for i, value in enumerate(device):
        dot = value / 100
        dot = min(dot + (.6 + .1 * (i % 3)) * dot * (1 - dot), 1)
        shares = [s * (1 - dot) for s in shares] + [s * dot for s in shares]
    parts = [(s, light) for s, light in zip(shares, get_overprints(inks)) if s > 0]
    light = [sum(s * p[w] for s, p in parts) ** 1.8 for w in range(len(WAVES))]
    return [sum(a * b for a, b in zip(row, light)) for row in get_observer()]


@functools.cache
def make_ink_chart(inks, patches):
    """All solids of up to two inks, then up to four inks at once."""
    count, dice = len(inks), random.Random(len(inks))
    chart = [tuple(100 * (i in pair) for i in range(count)) for pair in itertools.combinations_with_replacement(range(count), 2)]
    chart = [(0,) * count] + chart
    while len(chart) < patches:
        used = dice.sample(range(count), dice.randint(1, 4))
        color = tuple(round(100 * dice.random(), 1) if i in used else 0 for i in range(count))
        if sum(color) <= 320:
            chart.append(color)
    return [(color, print_inks(inks, color)) for color in chart]


def synthetic_press(inks, patches, noise):
    return lambda fold: split(make_ink_chart(inks, patches), noise, fold, 1 + len(inks) * (len(inks) + 1) // 2)


INPUT, NOISY_INPUT = ('-qm -al', '-qm -as'), ('-qm -al', '-qm -al -r2', '-qm -as')
FEW = ('-qm -as', '-qm -ag', '-qm -am')
DISPLAY = ('-qm -as', '-qm -aX', '-qm -al', '-qm -al -r2')
MATRIX = ('-qm -as', '-qm -as -r2')
PRINTER, NOISY_PRINTER = ('-qm -bl',), ('-qm -bl', '-qm -bl -r2')
MORE_INKS = ()  # colprof has no more than four
ROWS = {
    'camera, 24 patches': ('INPUT', camera(2.2, 0), FEW),
    'camera, 24 patches, noise 0.5': ('INPUT', camera(2.2, .5), FEW),
    'display': ('DISPLAY', display(0), DISPLAY),
    'display, noise 0.5': ('DISPLAY', display(.5), DISPLAY),
    'display, noise 1.5': ('DISPLAY', display(1.5), DISPLAY),
    'display without tables': ('DISPLAY', display(0), MATRIX),
    'display without tables, noise 0.5': ('DISPLAY', display(.5), MATRIX),
    'display without tables, noise 1.5': ('DISPLAY', display(1.5), MATRIX),
    'printer': ('OUTPUT', printer(0), PRINTER),
    'printer, noise 0.5': ('OUTPUT', printer(.5), PRINTER),
    'printer, noise 1.5': ('OUTPUT', printer(1.5), NOISY_PRINTER),
    'six inks': ('OUTPUT', synthetic_press('CMYKOG', 1500, 0), MORE_INKS),
    'six inks, noise 0.5': ('OUTPUT', synthetic_press('CMYKOG', 1500, .5), MORE_INKS),
    'six inks, noise 1.5': ('OUTPUT', synthetic_press('CMYKOG', 1500, 1.5), MORE_INKS),
    'many patches': ('OUTPUT', synthetic_press('CMYK', 12500, 0), PRINTER),
    'many patches, noise 0.5': ('OUTPUT', synthetic_press('CMYK', 12500, .5), PRINTER),
    'many patches, noise 1.5': ('OUTPUT', synthetic_press('CMYK', 12500, 1.5), PRINTER),
    'printer, 40 patches': ('OUTPUT', printer(0, 40), PRINTER),
    'scanner': ('INPUT', scanner(2.2, 0), INPUT),
    'scanner, noise 0.5': ('INPUT', scanner(2.2, .5), INPUT),
    'scanner, noise 1.5': ('INPUT', scanner(2.2, 1.5), NOISY_INPUT),
    'linear scanner': ('INPUT', scanner(1, 0), INPUT),
}


def write_chart(path, kind, chart):
    letters = {3: 'RGB', 4: 'CMYK', 6: 'CMYKOG'}[len(chart[0][0])]
    fields = [f'{letters}_{c}' for c in letters] + ['XYZ_X', 'XYZ_Y', 'XYZ_Z']
    name = f'XYZ_{letters}' if kind == 'INPUT' else f'{letters}_XYZ'
    with open(path, 'w') as file:
        file.write(f'CTI3\n\nKEYWORD "DEVICE_CLASS"\nDEVICE_CLASS "{kind}"\nKEYWORD "COLOR_REP"\nCOLOR_REP "{name}"\n')
        if kind == 'DISPLAY':
            file.write('KEYWORD "NORMALIZED_TO_Y_100"\nNORMALIZED_TO_Y_100 "YES"\n')
            white = max((xyz for _, xyz in chart), key=lambda xyz: xyz[1])[1]
            chart = [(device, [v * 100 / white for v in xyz]) for device, xyz in chart]
        file.write(f'NUMBER_OF_FIELDS {len(fields) + 1}\nBEGIN_DATA_FORMAT\nSAMPLE_ID {" ".join(fields)}\nEND_DATA_FORMAT\n')
        file.write(f'NUMBER_OF_SETS {len(chart)}\nBEGIN_DATA\n')
        for i, (device, xyz) in enumerate(chart):
            file.write(f'{i + 1} ' + ' '.join(f'{v:.5f}' for v in [*device, *xyz]) + '\n')
        file.write('END_DATA\n')


def judge(profile, kind, unseen, white):
    """Colours of the profile against the true ones; those of a display as its white makes them look."""
    is_display = kind == 'DISPLAY'
    lines = '\n'.join(' '.join(f'{v:.5f}' for v in device) for device, _ in unseen)
    if len(unseen[0][0]) > 4:  # Little CMS; argyll's tables end there
        command, color = ['transicc', '-n', '-t3', '-i' + profile, '-o*Lab'], r'([-\d. ]+)\n'
    else:
        command, color = ['xicclu', '-ff', '-ir' if is_display else '-ia', '-pl', '-s100', profile], r'-> ([-\d. ]+) \[Lab\]'
    answer = subprocess.run(command, input=lines, capture_output=True, text=True).stdout
    colors = [[float(v) for v in found.split()] for found in re.findall(color, answer)]
    if len(colors) != len(unseen):
        raise RuntimeError(f'{profile}: {len(colors)} colours of {len(unseen)}')
    gains = [d / w for d, w in zip(multiply(BRADFORD, D50), multiply(BRADFORD, white))]
    def adapt(xyz):
        return multiply(invert(BRADFORD), [g * v for g, v in zip(gains, multiply(BRADFORD, xyz))])
    return [delta(color, to_lab(adapt(xyz) if is_display else xyz)) for color, (_, xyz) in zip(colors, unseen)]


def run_colprof(row, setting, fold):
    kind, make, _ = ROWS[row]
    measured, unseen = make(fold)
    with tempfile.TemporaryDirectory() as folder:
        write_chart(folder + '/chart.ti3', kind, measured)
        subprocess.run(['nice', 'colprof', *setting.split(), 'chart'], cwd=folder, capture_output=True)
        profile = next((folder + '/chart' + end for end in ('.icc', '.icm') if os.path.exists(folder + '/chart' + end)), None)
        return judge(profile, kind, unseen, show((100,) * 3, fold % 3))


def make_profile(library, chart_path, path, **options):
    library = ctypes.CDLL(library)
    pointer = ctypes.c_void_p
    for name in ('BVNewFileSpecRef', 'BVName2FileSpec', 'BVNewBVCorrectionRef', 'BVCorrectionWriteToMemory',
                 'BVNewBVProfilerRef'):
        getattr(library, name).restype = pointer
    spec = lambda path: pointer(library.BVName2FileSpec(pointer(library.BVNewFileSpecRef()), path.encode()))
    chart = pointer(library.BVNewBVCorrectionRef())
    library.BVCorrectionReadData(chart, spec(chart_path))
    text = ctypes.string_at(library.BVCorrectionWriteToMemory(chart, None)).decode('latin1')
    profiler = pointer(library.BVNewBVProfilerRef())
    for name, value in {'DCSData': text, 'PCSData': text, **options}.items():
        library.BVSetProfilerOption(profiler, name.encode(), value.encode('latin1'))
    error = library.BVSaveProfile(profiler, spec(path), None, None)
    if error:
        raise RuntimeError(f'{chart_path}: error {error}')


def run_library(library, row, fold):
    kind, make, settings = ROWS[row]
    measured, unseen = make(fold)
    options = {
        'INPUT': {'ProfileType': 'Input'},
        'DISPLAY': {'ProfileType': 'Monitor', 'MntrMode': 'Profile', 'MntrFormat': '0' if settings == MATRIX else '2'},
        # The way back is not asked for.
        'OUTPUT': {'ProfileType': 'Printer', 'GridB2A0': '2', 'GridB2A1': '2', 'GridB2A2': '2', 'GridGamut': '2'},
    }[kind]
    with tempfile.TemporaryDirectory() as folder:
        write_chart(folder + '/chart.ti3', kind, measured)
        make_profile(library, folder + '/chart.ti3', folder + '/chart.icc', **options)
        return judge(folder + '/chart.icc', kind, unseen, show((100,) * 3, fold % 3))


def summarize(errors):
    errors = sorted(errors)
    return sum(errors) / len(errors), errors[int(.95 * len(errors))]


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument('--library', default='build/dev/libTintoraProfiler_x64.so')
    parser.add_argument('--results', default='build/unseen_patches.json')
    parser.add_argument('--colprof', type=int, default=0, metavar='JOBS')
    parser.add_argument('rows', nargs='*')
    options = parser.parse_args()
    rows = [row for row in ROWS if not options.rows or any(row.startswith(r) for r in options.rows)]
    results = json.load(open(options.results)) if os.path.exists(options.results) else {}
    missing = [(row, s, fold) for fold in range(FOLDS) for row in rows for s in ROWS[row][2]
               if f'{row}|{s}|{fold}' not in results]
    if options.colprof:
        with concurrent.futures.ThreadPoolExecutor(options.colprof) as pool:
            jobs = {pool.submit(run_colprof, *job): job for job in missing}
            for job in concurrent.futures.as_completed(jobs):
                row, setting, fold = jobs[job]
                results[f'{row}|{setting}|{fold}'] = [round(e, 4) for e in job.result()]
                json.dump(results, open(options.results + '.new', 'w'))
                os.replace(options.results + '.new', options.results)
    print(f'{"mean and 95 % of unseen patches, dE00":40}{"library":>12}{"colprof":>14}  its setting')
    for row in rows:
        # While colprof is not ready, the fifths count that all of its settings have.
        folds = [f for f in range(FOLDS) if all(f'{row}|{s}|{f}' in results for s in ROWS[row][2])]
        mine = summarize([e for fold in folds or range(FOLDS) for e in run_library(options.library, row, fold)])
        best = min(((*summarize([e for f in folds for e in results[f'{row}|{s}|{f}']]), s) for s in ROWS[row][2] if folds),
                   default=(math.nan, math.nan, '-'))
        print(f'{row:40}{mine[0]:6.2f}{mine[1]:6.2f}{best[0]:8.2f}{best[1]:6.2f}  {best[2]}'
              + (f', {len(folds)} fifths' if 0 < len(folds) < FOLDS else ''), flush=True)


if __name__ == '__main__':
    main()
