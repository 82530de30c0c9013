/*
 * Pins the scores of single paths, then how the rendered map chooses among landmarks when space,
 * file count or the share of manifests limits it.
 */
import { expect, test } from 'vitest'
import { classifyLandmarkPath, renderStructuralMap, selectLandmarks } from './landmarks.ts'

test.each([
  ['AGENTS.md', 1000],
  ['docs/AGENTS.md', undefined],
  ['README.md', 950],
  ['a/README.md', 640],
  ['a/b/c/README.md', undefined],
  ['a/server.ts', 800],
  ['a/b/user_service.py', 740],
  ['tests/server.ts', undefined],
  ['server.test.ts', undefined],
  ['a/b/package.json', 690],
  ['a/b/c/schema.sql', 785],
  ['a/b/c/d/e/main.ts', undefined],
])('%s: %s', (path, score) => {
  expect(classifyLandmarkPath(path)?.score).toBe(score)
})

test('the map keeps to its size, and has not only manifests', () => {
  const packages = Array.from('abcdef', (name) => `packages/${name}/package.json`)
  const map = (paths: readonly string[], budget?: number, files?: number) =>
    renderStructuralMap(selectLandmarks(paths), budget, files).split('\n').slice(2)
  // The six manifests are all two folders deep; beside an entry point only four of them are taken.
  // Without one, as in the next check, all six stay.
  expect(map([...packages, 'main.ts'])).toEqual(['- main.ts', ...packages.slice(0, 4).map((path) => `- ${path}`)])
  expect(map(packages)).toHaveLength(6)
  // The heading takes 69 bytes and the long path would add 93, more than 121 allows; the two short
  // ones after it still fit.
  expect(map([`${'long'.repeat(20)}/schema.ts`, 'main.ts', 'app.ts'], 121)).toEqual(['- app.ts', '- main.ts'])
  expect([map(packages, 120), map(packages, undefined, 11), map([])]).toEqual([[], [], []])
})
