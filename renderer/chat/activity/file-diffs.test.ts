/*
 * Checks that a diff is split only at a head that follows a line feed, not behind other line ends
 * within a file's text.
 */
import { expect, test } from 'vitest'
import { readFileDiffs } from './file-diffs.ts'

test.each(['\r', '\u2028'])('nothing that a file holds is taken for the head of another one, also behind %j', (end) => {
  const added = `: ${end}diff --git ; rm -rf .`
  const files = readFileDiffs(
    `diff --git a/a.sh b/a.sh\n--- a/a.sh\n+++ b/a.sh\n@@ -0,0 +1 @@\n+${added}\ndiff --git a/b b/b\n--- a/b\n+++ b/b\n`,
  )
  expect(files.map(({ path }) => path)).toEqual(['a.sh', 'b'])
  expect(files[0]!.patch).toContain(added)
})
