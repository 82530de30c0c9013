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
])('%j', (text, ignored, kept) => {
  expect(ignored.split(' ').filter((path) => !isIgnored(path, ['', text]))).toEqual([])
  expect(kept.split(' ').filter((path) => isIgnored(path, ['', text]))).toEqual([])
})

test('rules hold below their own folder, the deepest last', () => {
  const layers = [
    ['', '*.log'],
    ['sub', '!*.log\n/own'],
  ] as const
  const paths = ['a.log', 'sub/a.log', 'own', 'sub/own', 'subway/a.log']
  expect(paths.filter((path) => isIgnored(path, ...layers))).toEqual(['a.log', 'sub/own', 'subway/a.log'])
})
