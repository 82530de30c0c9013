/*
 * Checks parsing and matching of ignore rules together, through a helper that turns pairs of
 * folder and rule text into layers. The table gives rules with paths that must be ignored and
 * paths that must be kept. The other tests cover the time that many wildcards take and the order
 * of layers.
 */
import { expect, test } from 'vitest'
import { isIgnoredByPatterns, parseGitignore } from './ignore-rules.ts'

/** Folders end in "/". */
const isIgnored = (path: string, ...layers: readonly (readonly [base: string, text: string])[]) => {
  const file = path.replace(/\/$/, '')
  const rules = layers.map(([base, text]) => parseGitignore(text, base))
  return isIgnoredByPatterns(file, file.split('/').at(-1)!, path !== file, rules)
}

test.each([
  ['*.log\n!keep.log', 'a.log sub/b.log', 'keep.log sub/keep.log'],
  ['build/', 'build/ sub/build/ sub/build/a.ts', 'build sub/build'],
  ['src/gen\r\n/top', 'src/gen/ src/gen/a.ts top', 'lib/src/gen/ sub/top'],
  ['gen', 'gen/ lib/gen/', 'gen2 agen'],
  ['a\\*b\n\\#x\n\\!y', 'a*b #x !y', 'aab x y'],
  ['# x\ny  \nz\\ ', 'y', '# x z'],
  ['*.[ch]', 'a.[ch]', 'a.c a.h'],
  ['docs/**/*.md\n?.txt', 'docs/a.md docs/x/y/a.md a.txt', 'a.md ab.txt'],
  ['a*b*c\nx/**/y*z/**', 'abbc a-b-c/d x/yz/a x/y/yz/a', 'abcd x/y x/ayz/a x/yz'],
  ['/**/q/*a/b\nu**v', 'q/a/b r/q/q/ca/b u/1/v uv', 'q/a/c qq/a/b u/1/vw'],
])('%j', (text, ignored, kept) => {
  // Both lines collect the paths that went wrong, so a failure names them instead of showing only
  // a boolean.
  expect(ignored.split(' ').filter((path) => !isIgnored(path, ['', text]))).toEqual([])
  expect(kept.split(' ').filter((path) => isIgnored(path, ['', text]))).toEqual([])
})

test('many wildcards take no longer than others', () => {
  const startedAt = performance.now()
  // Nothing here matches because of the final "c", the case in which a backtracking expression
  // would try every split between the wildcards.
  const [stars, folders] = ['*a'.repeat(30), '**/a*/'.repeat(30)]
  expect(
    isIgnored(`${'a'.repeat(200)}/${'a/'.repeat(100)}b`, ['', `${stars}c\n${folders}c\n${'**a'.repeat(30)}c`]),
  ).toBe(false)
  expect(performance.now() - startedAt).toBeLessThan(1000)
})

test('rules hold below their own folder, the deepest last', () => {
  const layers = [
    ['', '*.log'],
    ['sub', '!*.log\n/own'],
  ] as const
  // "subway" begins like "sub" but isn't below it, so `!*.log` doesn't reach it; "own" stays since
  // `/own` is anchored in "sub".
  const paths = ['a.log', 'sub/a.log', 'own', 'sub/own', 'subway/a.log']
  expect(paths.filter((path) => isIgnored(path, ...layers))).toEqual(['a.log', 'sub/own', 'subway/a.log'])
})
