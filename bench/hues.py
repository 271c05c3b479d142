#!/usr/bin/env python3
"""Does a press keep the hues of sRGB that it cannot print?

Twelve dark blues, ten lilacs and a ring of 72 full colours go to a press through the tables of its profile, with black-point
compensation, and as a picture by a configuration with all defaults. For each set: by how many degrees its hues turn in the
mean (OKLab), the largest turn (above 0 is from blue to red), and how many turn by more than 8. The last column is the
largest change of an ink within 16 levels of the ring.

  bench/hues.py [--library FILE] [--colprof] [--option NAME=VALUE ...] [PRESS ...]

A PRESS is a chart, or the name of one that colord-data has. Needs the packages argyll, colord-data and liblcms2-utils.
"""
import argparse, colorsys, ctypes, math, os, re, shutil, struct, subprocess, sys, tempfile
from there_and_back import PRESSES
from unseen_patches import BRADFORD, D50, invert, make_profile, multiply, to_lab, to_xyz

SETS = {
    'dark blues': [(0, 30, 90), (10, 25, 80), (0, 0, 60), (0, 0, 90), (0, 0, 128), (0, 44, 127), (20, 20, 80), (15, 30, 70),
                   (5, 10, 50), (25, 25, 112), (0, 20, 60), (30, 40, 100)],
    'lilacs': [(230, 130, 220), (200, 162, 200), (180, 130, 230), (150, 80, 200), (128, 0, 255), (200, 120, 255),
               (220, 160, 255), (170, 60, 220), (240, 150, 255), (140, 70, 180)],
    'ring': [tuple(round(255 * v) for v in colorsys.hsv_to_rgb(i / 72, 1, 1)) for i in range(72)],
}
# From corner to corner of the RGB cube in 96 steps, of which six make 16 levels.
RAINBOW = [tuple(round(255 * v) for v in colorsys.hsv_to_rgb(i / 576, 1, 1)) for i in range(576)]
COLORS = [color for colors in SETS.values() for color in colors] + RAINBOW
LIMIT = 8


def convert(source, target, intent, colors, *options):
    lines = '\n'.join(' '.join(f'{v:.5f}' for v in color) for color in colors)
    command = ['transicc', '-n', f'-t{intent}', '-i' + source, '-o' + target, *options]
    answer = subprocess.run(command, input=lines, capture_output=True, text=True).stdout
    return [[float(v) for v in line.split()] for line in re.findall(r'^[-\d. ]+$', answer, re.M)]


def get_hue(lab):
    """That of OKLab, in degrees"""
    d65 = (95.047, 100, 108.883)
    gains = [a / b for a, b in zip(multiply(BRADFORD, d65), multiply(BRADFORD, D50))]
    xyz = multiply(invert(BRADFORD), [g * v for g, v in zip(gains, multiply(BRADFORD, to_xyz(lab)))])
    cones = multiply(((.8189330101, .3618667424, -.1288597137), (.0329845436, .9293118715, .0361456387),
                      (.0482003018, .2643662691, .6338517070)), [v / 100 for v in xyz])
    a, b = multiply(((1.9779984951, -2.4285922050, .4505937099), (.0259040371, .7827717662, -.8086757660)),
                    [math.copysign(abs(v) ** (1 / 3), v) for v in cones])
    return math.degrees(math.atan2(b, a))


def lift_black(lab, black):
    """As black-point compensation has it, from a black of 0"""
    light = to_xyz((black, 0, 0))[1] / 100
    return to_lab([v * (1 - light) + light * w for v, w in zip(to_xyz(lab), D50)])


def write_picture(path, colors):
    """A row of a TIFF picture, which is converted to one that is not packed either"""
    tags = {256: len(colors), 257: 1, 258: 8, 259: 1, 262: 2, 273: 8, 277: 3, 278: 1, 279: 3 * len(colors)}
    pixels = bytes(v for color in colors for v in color)
    entries = b''.join(struct.pack('<HHII', tag, 4, 1, value) for tag, value in tags.items())
    with open(path, 'wb') as file:
        file.write(b'II*\0' + struct.pack('<I', 8 + len(pixels)) + pixels + struct.pack('<H', len(tags)) + entries + bytes(4))


def read_inks(path):
    """Of a TIFF picture with one byte for each of four inks"""
    data = open(path, 'rb').read()
    order = '<' if data[:2] == b'II' else '>'
    start, tags = struct.unpack(order + 'I', data[4:8])[0], {}
    for i in range(struct.unpack(order + 'H', data[start:start + 2])[0]):
        entry = data[start + 2 + 12 * i:start + 14 + 12 * i]
        tag, kind, count = struct.unpack(order + 'HHI', entry[:8])
        tags[tag] = struct.unpack(order + ('H' if kind == 3 else 'I'), entry[8:10 if kind == 3 else 12])[0]
    offset, size = tags[273], tags[279]
    if tags.get(259, 1) != 1 or size != 4 * tags[256]:
        raise RuntimeError(f'{path}: not a plain row of four inks')
    return [[v / 2.55 for v in data[i:i + 4]] for i in range(offset, offset + size, 4)]


def convert_by_default(library, profile, folder):
    """In a process of its own: the library finds its profiles when it starts, and links that it has kept."""
    library = ctypes.CDLL(library)
    pointer = ctypes.c_void_p
    for name in ('BVNewFileSpecRef', 'BVName2FileSpec', 'BVNewAutoSetupRef', 'BVNewFileConversionRef'):
        getattr(library, name).restype = pointer
    spec = lambda path: pointer(library.BVName2FileSpec(pointer(library.BVNewFileSpecRef()), path.encode()))
    os.makedirs(folder + '/Profiles')
    shutil.copy(profile, folder + '/Profiles/press.icc')
    errors = [library.BVInitFileConversion((folder + '/data').encode(), folder.encode())]
    setup, conversion = pointer(library.BVNewAutoSetupRef()), pointer(library.BVNewFileConversionRef())
    for name, value in ((b'Type', b'0'), (b'DocumentColorSpaceProfile', b'press.icc')):
        library.BVAutoSetupSetOption(setup, name, value)
    errors.append(library.BVAutoSetup(b'Press', setup))
    library.BVFileConversionLoadConfig(conversion, b'Press')
    errors.append(library.BVConvertFile(conversion, spec(folder + '/in.tif'), spec(folder + '/out.tif'), None, None, None))
    if any(errors):
        raise RuntimeError(f'errors {errors}')


def judge(name, inks, profile, totals):
    black = convert(profile, '*Lab', 1, [(90, 80, 80, 100)])[0][0]
    wanted = [lift_black(lab, black) for lab in convert('*sRGB', '*Lab', 1, COLORS)]
    turns = [(get_hue(b) - get_hue(a) + 180) % 360 - 180 for a, b in zip(wanted, convert(profile, '*Lab', 1, inks))]
    line, start = f'{name:20}', 0
    for title, colors in SETS.items():
        part = turns[start:start + len(colors)]
        start += len(colors)
        totals.setdefault(name.split('  ')[-1], {}).setdefault(title, []).extend(part)
        line += format_turns(part)
    rainbow = inks[start:]
    steps = [abs(a - b) for k in range(len(rainbow)) for a, b in zip(rainbow[k], rainbow[k - 6])]
    print(f'{line}{max(steps):8.1f}', flush=True)


def format_turns(turns):
    return f'{sum(map(abs, turns)) / len(turns):8.1f}{max(turns, key=abs):7.1f}{sum(abs(t) > LIMIT for t in turns):4}'


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument('--library', default='build/dev/libTintoraProfiler_x64.so')
    parser.add_argument('--colprof', action='store_true')
    parser.add_argument('--option', action='append', default=[])
    parser.add_argument('presses', nargs='*')
    options = parser.parse_args()
    print(f'{"":20}' + ''.join(f'{title:>19}' for title in SETS) + '    step')
    totals = {}
    for press in options.presses or PRESSES:
        chart = press if os.path.exists(press) else f'/usr/share/color/icc/{press}.ti3'
        with tempfile.TemporaryDirectory() as folder:
            own, other = folder + '/own.icc', folder + '/other.icc'
            make_profile(options.library, chart, own, ProfileType='Printer', **dict(o.split('=', 1) for o in options.option))
            profiles = {'': own}
            if options.colprof:
                # Perceptual tables are made for the colours of a source.
                srgb = next(p for p in ('/usr/share/color/icc/sRGB.icc', '/usr/share/color/icc/ghostscript/srgb.icc')
                            if os.path.exists(p))
                subprocess.run(['colprof', '-qm', '-S', srgb, '-cmt', '-dpp', '-O', other, chart.removesuffix('.ti3')],
                               capture_output=True)
                profiles['colprof '] = other
            print(press)
            for maker, profile in profiles.items():
                for intent, title in enumerate(('perceptual', 'relative')):
                    judge(f'  {maker}{title}', convert('*sRGB', profile, intent, COLORS, '-b'), own, totals)
            write_picture(folder + '/in.tif', COLORS)
            subprocess.run([sys.executable, '-c', 'import sys, hues; hues.convert_by_default(*sys.argv[1:])',
                            os.path.abspath(options.library), own, folder], check=True,
                           env={**os.environ, 'PYTHONPATH': os.path.dirname(os.path.abspath(__file__)),
                                'XDG_DATA_HOME': folder + '/links'})
            judge('  by default', read_inks(folder + '/out.tif'), own, totals)
    print('all')
    for name, sets in totals.items():
        print(f'  {name:18}' + ''.join(format_turns(turns) for turns in sets.values()))


if __name__ == '__main__':
    main()
