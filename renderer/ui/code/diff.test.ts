/*
 * Checks, on small patches and paths, how a diff is read into numbered lines, how these are paired
 * for a view with two sides, and how a path is cut to fit a heading.
 */
import { expect, test } from 'vitest'
import { pairSplitRows, parseUnifiedDiff } from './diff.ts'
import { compactDisplayPath } from './display-path.ts'

test('lines have their numbers in the old and the new file', () => {
  const patch = `diff --git a/x b/x
index 1..2 100644
--- a/x
+++ b/x
@@ -10,3 +12,3 @@ function
 kept
--- deleted
+added
\\ No newline at end of file
diff --git a/y b/y
new file mode 100644
@@ -0,0 +1 @@
+first
`
  // `--- deleted` looks like a file header, but inside a hunk it counts as a deleted line. The
  // next `diff --git` ends the hunk, so `new file mode` is dropped.
  const lines = parseUnifiedDiff(patch).map(({ kind, oldNum, newNum, text }) => [kind, oldNum, newNum, text])
  expect(lines).toEqual([
    ['hunk', null, null, '@@ -10,3 +12,3 @@ function'],
    ['ctx', 10, 12, ' kept'],
    ['del', 11, null, '--- deleted'],
    ['add', null, 13, '+added'],
    ['meta', null, null, '\\ No newline at end of file'],
    ['hunk', null, null, '@@ -0,0 +1 @@'],
    ['add', null, 1, '+first'],
  ])
})

test('what was deleted stands beside what was added in its place', () => {
  const rows = pairSplitRows('@@ -1,4 +1,2 @@\n-a\n-b\n+A\n c\n-d').map((row) =>
    row.kind === 'pair' ? [row.left?.text, row.right?.text] : row.text,
  )
  expect(rows).toEqual(['@@ -1,4 +1,2 @@', ['-a', '+A'], ['-b', undefined], [' c', ' c'], ['-d', undefined]])
})

test('long paths are shortened in their middle', () => {
  const [segment, name] = ['a'.repeat(40), 'view.tsx']
  // Of 34 characters, 8 go to the name and 2 to `…/`, which leaves 24 for a lone folder.
  expect(
    ['src\\ui\\view.tsx', segment, `${segment}/${name}`, `src/${segment}/${name}`, `${segment}/b/${name}`].map((path) =>
      compactDisplayPath(path),
    ),
  ).toEqual(['src/ui/view.tsx', segment, `${'a'.repeat(24)}…/${name}`, `src/…/${name}`, `…/${name}`])
})
