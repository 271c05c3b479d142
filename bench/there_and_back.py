#!/usr/bin/env python3
"""Do the colours of a press come back through its profile?

Random inks, 300 % at most, are a colour by the table from the device. The one to the device finds inks for it, which are a
colour again: CIEDE2000 between the two, for grays, and the mean and the largest for tints of single inks and for overprints
of two. argyll's colprof takes half a minute for each press.

  bench/there_and_back.py [--library FILE] [--colprof] [--option NAME=VALUE ...] [PRESS ...]

A PRESS is a chart, or the name of one that colord-data has, such as FOGRA39L. Needs the packages argyll and colord-data.
"""
import argparse, itertools, os, random, re, subprocess, tempfile
from unseen_patches import delta, make_profile, summarize

PRESSES = ('FOGRA28L', 'FOGRA29L', 'FOGRA30L', 'FOGRA39L', 'FOGRA40L', 'TR002', 'TR003', 'TR005', 'TR006')
LIGHTNESS = (0, 12, 20, 30, 50, 101)


def convert(profile, way, colors):
    lines = '\n'.join(' '.join(f'{v:.5f}' for v in color) for color in colors)
    answer = subprocess.run(['xicclu', way, '-ir', '-pl', '-s100', profile], input=lines, capture_output=True, text=True)
    return [[float(v) for v in found.split()] for found in re.findall(r'.*-> ([-\d. ]+) \[', answer.stdout)]


def make_wedge():
    """Tints of each ink, and overprints of two"""
    tints, overprints = [], []
    for ink in range(4):
        tints += [[5 * step * (i == ink) for i in range(4)] for step in range(1, 21)]
    for pair in (0, 1), (0, 2), (1, 2):
        for steps in itertools.product(range(10, 101, 10), repeat=2):
            overprints.append([dict(zip(pair, steps)).get(i, 0) for i in range(4)])
    return tints, overprints


def judge(name, profile):
    dice, inks = random.Random(1), []
    while len(inks) < 4000:
        color = [dice.uniform(0, 100) for _ in range(4)]
        if sum(color) <= 300:
            inks.append(color)
    def go(colors):
        return [delta(a, b) for a, b in zip(colors, convert(profile, '-ff', convert(profile, '-fb', colors)))]
    colors = convert(profile, '-ff', inks)
    errors = go(colors)
    black = convert(profile, '-ff', [(100,) * 4])[0][0]
    grays = go([(l / 2, 0, 0) for l in range(201) if l / 2 > max(12, black + 2)])
    wedge = [go(convert(profile, '-ff', part)) for part in make_wedge()]
    parts = [[e for e, c in zip(errors, colors) if low <= c[0] < high] for low, high in zip(LIGHTNESS, LIGHTNESS[1:])]
    print(f'{name:20}{"%6.2f%6.2f" % summarize(errors)}{sum(grays) / len(grays):8.2f}  ',
          *(f'{sum(w) / len(w):6.2f}{max(w):6.2f}' for w in wedge), ' ',
          *(f'{sum(p) / len(p):5.2f}' if p else '    -' for p in parts), flush=True)


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument('--library', default='build/dev/libTintoraProfiler_x64.so')
    parser.add_argument('--colprof', action='store_true')
    parser.add_argument('--option', action='append', default=[])
    parser.add_argument('presses', nargs='*')
    options = parser.parse_args()
    print(f'{"":20}{"mean":>6}{"95 %":>6}{"grays":>8}{"tints":>15}{"overprints":>13}    L* up to {", ".join(str(l) for l in LIGHTNESS[1:-1])}, white')
    for press in options.presses or PRESSES:
        chart = press if os.path.exists(press) else f'/usr/share/color/icc/{press}.ti3'
        with tempfile.TemporaryDirectory() as folder:
            make_profile(options.library, chart, folder + '/own.icc', ProfileType='Printer',
                         **dict(o.split('=', 1) for o in options.option))
            judge(press, folder + '/own.icc')
            if options.colprof:
                subprocess.run(['colprof', '-qm', '-O', folder + '/other.icc', chart.removesuffix('.ti3')],
                               capture_output=True)
                judge('  colprof -qm', folder + '/other.icc')


if __name__ == '__main__':
    main()
