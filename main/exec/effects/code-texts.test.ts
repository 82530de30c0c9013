/*
 * Checks how `callsIn` follows texts through code in several languages, by looking only at what
 * arrives at calls whose last name is `rm`. The helper turns each such call into its arguments: an
 * unnamed one becomes its list of possible values, a named one an object with its name as key. One
 * test compares these lists for short snippets, the other bounds the work that long input may
 * cause.
 */
import { expect, test } from 'vitest'
import { callsIn } from './code-texts.ts'
import { gap } from './code-values.ts'

/** Which texts reach `rm`, whatever stands around. */
const given = (code: string) =>
  callsIn(code)
    ?.filter(({ name }) => /(?:^|\.)rm$/.test(name))
    .map(({ args }) => args.map(({ name, values }) => (name ? { [name]: values } : values)))

// The nesting is calls, then arguments, then possible values, so `['b', 'd']` is a choice of two
// texts, while a list that code passes on adds one more level. An empty choice means that the code
// doesn't tell. Where a name gets its text behind the `rm`, as in `def a(b)` before `a('c')`, the
// row needs the second reading in `callsIn`.
test.each<[string, string, unknown]>([
  ['directly', "rm('a', 'b')", [[['a'], ['b']]]],
  [
    'as a named argument',
    "rm('a', cwd='b'); rm(c, { cwd: 'd' })",
    [
      [['a'], { cwd: ['b'] }],
      [[], [], { cwd: ['d'] }],
    ],
  ],
  ['without brackets', 'sh.rm "a", $b unless c', [[['a'], []]]],
  ['by a name', "a = ['b']\na.append('c')\nrm(a)", [[[['b', 'c']]]]],
  ['by one of several', "a = 'b' if c else 'd'\nrm(a)", [[['b', 'd']]]],
  ['by one with a type', "const a: string[] = ['b', c]; rm(a)", [[[['b', gap]]]]],
  ['in a loop', "for a in ['b', 'c']:\n  rm(a)", [[['b', 'c']]]],
  ['in a loop behind it', "[rm(a) for a in ['b']]", [[['b']]]],
  ['in a loop by a function', "['b'].forEach((a) => rm(a)); ['c'].each { |d| rm d }", [[['b']], [['c']]]],
  ['by a function of its own', "def a(b):\n  rm(b)\na('c')", [[['c']]]],
  ['through `join`', "rm(os.path.join('a', b, 'c')); rm(' '.join(['a', 'b']))", [[[`a/${gap}/c`]], [['a b']]]],
  ['through `Path`', "a = Path('b') / 'c'\na.rm()\nrm(a.glob('*.d'))", [[['b/c']], [[['b/c/*.d']]]]],
  ['through all files of a folder', "for a in os.listdir('b'): rm('b/' + a)", [[['b/**/*']]]],
  ['with another ending', "rm('a.b'.replace('b', 'c')); rm(Path('a.b').with_suffix('.c'))", [[['a.c']], [['a.c']]]],
  [
    'by its parts',
    "a = Path('b/c.d'); rm(a.parent / f'{a.stem}.e'); rm('b/c.d'[:-2] + '.e')",
    [[['b/c.e']], [['b/*.e']]],
  ],
  ['chosen by its ending', "for a in os.listdir('b'):\n  if a.endswith('.c'): rm(a)", [[['**/*.c']]]],
  ['spared by its ending', "for a in os.listdir('b'):\n  if not a.endswith('.c'): rm(a)", [[['**/*']]]],
  ['filled in', "a = 'b'; rm(f'{a}/{c}'); rm(`$" + '{a}`); rm("$a")', [[[`b/${gap}`]], [['b']], [['b']]]],
  ['in the home folder', "rm(os.homedir() + '/a'); rm(ENV['HOME'])", [[['~/a']], [['~']]]],
  ['not through other calls', "rm(load('a')); rm(a.replace('b', 'c')); rm(load({ a: 'b' }))", [[[]], [[]], [[]]]],
  ['not from a comment or a pattern', "# don't rm('a')\nx.b(/'/g); rm('c')", [[['c']]]],
])('a text gets to a call %s', (_, code, expected) => {
  expect(given(code)).toEqual(expected)
})

test('long code holds nothing up', () => {
  const begun = process.cpuUsage()
  const pieces = [
    'f(',
    "(a, '",
    '{',
    'for a in ',
    'a ',
    'a:b=c ',
    "x = x + ['a', x]\n",
    'x.append(x)\n',
    "x=f'{x}a{x}'\n",
  ]
  // `x` begins with two values, so the pieces that build it from itself would grow with every
  // repetition if values had no limits.
  for (const piece of pieces) callsIn(`x = ['a', 'b']\n${piece.repeat(20_000).slice(0, 20_000)}`)
  // `cpuUsage` counts microseconds, so this allows five seconds of computing for all pieces
  // together.
  expect(process.cpuUsage(begun).user / 1000).toBeLessThan(5000)
  // These 100,000 tokens exceed the limit of 20,000, which gives undefined and not an empty list,
  // as that would mean code without calls.
  expect(callsIn('a;'.repeat(50_000))).toBeUndefined()
})
