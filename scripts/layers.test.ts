/*
 * Checks the import rules and the search for git calls against tables of cases, one test a row.
 * Both functions get paths and source as plain strings, so none of the files named here has to
 * exist. The results rest on the heights and permissions in `layers.ts`, so moving a folder there
 * can change them.
 */
import { expect, test } from 'vitest'
import { brokenRule, startsGit } from './layers.ts'

// Mesh and wallet share a height, so that row passes only through mesh's own line in `mayImport`;
// bench files and packages return before heights matter.
test.each([
  ['main/tools/files.ts', '../base/git/git.ts'],
  ['main/tools/files.ts', './text.ts'],
  ['main/tools/files.ts', '#platform/shell/index.ts'],
  ['main/tools/files.test.ts', '#test/peers/cloud.ts'],
  ['renderer/mesh/list.ts', '../wallet/balance.ts'],
  ['renderer/worldwright/page.tsx', '../ui/button.tsx'],
  ['platform/shell/index.ts', './page/port.ts'],
  ['scripts/start.ts', '#platform/shell/browser/find.ts'],
  ['bench/provider.ts', '../main/inference/requests.ts'],
  ['shared/records.ts', 'effect/Schema'],
])('%s may import %s', (file, target) => {
  expect(brokenRule({ file, target })).toBeUndefined()
})

// `main/host/bridge` has a line but no height: its index is -1, `foldersBelow` gives an empty
// list, and even `main/base` is refused.
test.each([
  ['main/base/git/git.ts', '../../tools/files.ts', 'main/tools/ does not stand below main/base/'],
  ['main/host/ipc/check.ts', '../windows/open.ts', 'main/host/windows/ does not stand below main/host/ipc/'],
  ['main/host/bridge/bridge.ts', '../../base/log.ts', 'main/base/ does not stand below main/host/bridge/'],
  ['main/host/bridge/bridge.ts', '#platform/engine/index.ts', 'main/host/bridge/ may not import platform/engine/'],
  ['main/novelty/a.ts', '../base/git/git.ts', 'main/novelty/ needs a height in scripts/layers.ts'],
  ['renderer/composer/view.tsx', '../wallet/balance.ts', 'renderer/wallet/ does not stand below renderer/composer/'],
  ['renderer/ui/button.tsx', '../worldwright/page.tsx', 'renderer/worldwright/ does not stand below renderer/ui/'],
  ['renderer/chat/view.tsx', '#platform/shell/index.ts', 'renderer/chat/ may not import platform/shell/'],
  ['platform/engine/index.ts', '#platform/shell/index.ts', 'platform/engine/ may not import platform/shell/'],
  ['main/tools/files.ts', '../../shared/text.ts', 'another top folder is imported by its name, #shared/text.ts'],
  ['main/tools/files.ts', '#main/base/git/git.ts', 'imports inside main/ are relative'],
])('%s may not import %s', (file, target, rule) => {
  // Compares the whole message, so rewording a rule breaks these rows.
  expect(brokenRule({ file, target })).toBe(rule)
})

// The pattern allows whitespace after the parenthesis, so a call broken over lines counts, too.
test.each([
  ['main/tools/files.ts', "execFileSync('git', ['status'])", true],
  ['platform/engine/revert.ts', "spawn(\n  'git',", true],
  ['main/base/git/git.ts', "execFile('git', [])", false],
  ['main/tools/files.test.ts', "execFileSync('git', [])", false],
  ['main/tools/files.ts', "runGit(folder, ['status'])", false],
])('%s with %j starts git: %s', (file, source, starts) => {
  expect(startsGit(file, source)).toBe(starts)
})
