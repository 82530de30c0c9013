/*
 * Feeds the chat's diff panel two invented files, one modified and one added, on a branch called
 * main.
 */
import { DiffPanel } from '../../chat/diff/diff-panel.tsx'
import type { DiffFile } from '../../session/workspace.ts'
import type { GallerySection } from '../section.tsx'

/**
 * The counts are written by hand and must agree with the patches. In the first, 3 context lines
 * and 1 removed give the 4 of "-1,4", and 3 context and 2 added give the 5 of "+1,5".
 */
const files: readonly DiffFile[] = [
  {
    path: 'src/greet.ts',
    status: 'modified',
    additions: 2,
    deletions: 1,
    patch: [
      '@@ -1,4 +1,5 @@',
      ' export function greet(name: string) {',
      '-  return "Hello " + name',
      '+  const known = name.trim()',
      "+  return known ? 'Hello ' + known : 'Hello'",
      ' }',
      ' ',
    ].join('\n'),
  },
  {
    path: 'src/greet.test.ts',
    status: 'added',
    additions: 3,
    deletions: 0,
    patch: ['@@ -0,0 +1,3 @@', "+test('a nameless guest', () => {", "+  expect(greet(' ')).toBe('Hello')", '+})'].join(
      '\n',
    ),
  },
]

export const section: GallerySection = {
  title: 'Changes',
  view: () => <DiffPanel files={files} branch="main" />,
}
