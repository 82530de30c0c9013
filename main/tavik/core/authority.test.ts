/*
 * Pins down how calls are judged before they run: the class of a shell command, the authority of a
 * tool call, the order of actions by how well they can be undone, and the signature that tells
 * repeated attempts. The tables hold mostly borderline cases, where a looser pattern or another
 * order of checks would give a different answer.
 */
import { expect, test } from 'vitest'
import { approachSignatureForToolCall } from './approach-signature.ts'
import {
  classifyShellCommand,
  classifyToolAuthority,
  isTestOrDocsPath,
  sortActionsByReversibility,
} from './authority.ts'

// The first entry of a row is the class that all its commands must get. `npm test > out.txt` is a
// `check` although it writes a file, because that pattern is tried before the one for
// redirections. `ls 2>err.txt` stays `read`, as a digit before `>` rules the redirection out, and
// so does `npm run test`, since `test` has to follow `npm` directly.
test.each([
  ['send', 'git status && git push origin main', 'cd x\ngit push', 'curl -X post https://a.test', 'curl a.test -d x=1'],
  ['send', 'gh pr create', 'npm publish', 'scp a b:', 'rsync -a dist/ host:/srv', 'ssh host'],
  ['send', 'git -C ../x -c a.b=c --no-pager push'],
  [
    'critical',
    'rm -rf build',
    'make; rm -Rf build',
    'git reset --hard',
    'git clean -xdf',
    'sudo ls',
    'rm -fr build',
    'rm file',
  ],
  ['check', 'npm test', 'npm test > out.txt', 'cargo build --dry-run', 'node --test a.js'],
  ['check', 'cd /home/ann/app && npm test'],
  ['mutate', 'ls > out.txt', 'ls >> out.txt', 'sed -i s/a/b/ c', 'git commit -m x', 'tee a'],
  ['read', 'git -C push log', 'git log --grep push'],
  ['read', 'echo git push', 'curl https://a.test', 'npm run test', 'ls 2>err.txt', 'ls >/dev/null', 'ls >> /dev/null'],
] as const)('commands that %s', (expected, ...commands) => {
  // Compares the misjudged commands with an empty list, so that a failure names them.
  expect(commands.filter((command) => classifyShellCommand(command) !== expected)).toEqual([])
})

const gateway = (namespace: string, toolName: string, args = {}) => ({ namespace, toolName, arguments: args })

// Without a namespace or tool name, `mcp.docs.publish` is judged by its own name: `publish` makes
// it `send`, and the whole name becomes the taint source. A foreign model outweighs a reading
// agent, so `explore` with `vantrel/gemini` is `send`. An edit without a path counts as one of
// production source, and so does a patch as soon as one of its files is neither test nor
// documentation. `constructor` shows that names inherited from `Object.prototype` aren't taken for
// known tools.
test.each([
  ['webfetch', {}, { capability: 'read', isReadOnlyProbe: true, taintSource: 'webfetch' }],
  ['call_dynamic_tool', gateway('GitHub', 'create_issue'), { reversibilityTier: 4, taintSource: 'mcp:github' }],
  ['call_dynamic_tool', gateway('docs', 'search'), { capability: 'read', taintSource: 'mcp:docs' }],
  ['call_dynamic_tool', gateway('lsp', 'definition'), { capability: 'read', taintSource: null }],
  ['mcp.docs.publish', {}, { capability: 'send', taintSource: 'mcp:mcp.docs.publish' }],
  ['delegate_agent', { mode: 'plan' }, { capability: 'send', reversibilityTier: 1, isReadOnlyProbe: true }],
  ['delegate_claude', { worktree: false }, { capability: 'send', reversibilityTier: 3 }],
  [
    'call_dynamic_tool',
    gateway('external_agents', 'delegate_agent', { mode: 'in_place' }),
    { capability: 'send', reversibilityTier: 3, taintSource: null },
  ],
  ['call_dynamic_tool', gateway('external_agents', 'delegates_status'), { capability: 'read', reversibilityTier: 1 }],
  ['subagent', { agent: 'explore' }, { capability: 'read' }],
  ['subagent', { agent: 'explore', model: 'vantrel/gemini' }, { capability: 'send', reversibilityTier: 4 }],
  ['subagent', { agent: 'worker', model: 'quorlix' }, { capability: 'write' }],
  ['edit', { path: 'src/latest/a.ts' }, { capability: 'write', isProductionSourceMutation: true }],
  ['edit', {}, { isProductionSourceMutation: true }],
  ['write', { path: 'README.md' }, { isProductionSourceMutation: false }],
  ['patch', { patchText: '*** Update File: src/__tests__/a.ts\n' }, { isProductionSourceMutation: false }],
  ['patch', { patchText: '*** Add File: a.md\n*** Add File: a.ts\n' }, { isProductionSourceMutation: true }],
  ['Bash', { command: 'git push' }, { capability: 'send', reversibilityTier: 4, isReadOnlyProbe: false }],
  ['shell', 'no record', { capability: 'read' }],
  ['constructor', {}, { capability: 'write', reversibilityTier: 2 }],
])('%s %j', (tool, input, expected) => {
  // `toMatchObject` compares just the members a row names; the others may be anything.
  expect(classifyToolAuthority(tool, input)).toMatchObject(expected)
})

test('tests and documentation are no product', () => {
  expect(['docs/guide.txt', 'src/a.test.ts', 'a/spec/b', 'README.md'].every(isTestOrDocsPath)).toBe(true)
  // `latest/` merely ends like a test folder, `.md` has to be the very end, and `doc` is a folder
  // only with a slash behind it.
  expect(['src/latest/a.ts', 'a.md.ts', 'doc', ''].some(isTestOrDocsPath)).toBe(false)
})

test('what is easily taken back comes first', () => {
  const tiers = ['irreversible_external_effect', 'dry_run_simulation', 'read_only_probe'] as const
  // The tiers go in as 4, 3, 1 and must come out as 1, 3, 4.
  expect(sortActionsByReversibility(tiers.map((tier) => ({ tier }))).map(({ tier }) => tier)).toEqual(
    tiers.toReversed(),
  )
})

test('calls that try the same have one signature, and long ones that only begin alike don’t', () => {
  const sign = approachSignatureForToolCall
  expect(sign('bash', { command: ' npm   test\n' })).toBe('shell:npm test')
  expect(sign('edit', { filePath: 'a.ts', new_string: 'a\n b' })).toBe('edit:a.ts:a b')
  // Arguments are sorted by name, so both give `grep:path="."&pattern="a"`.
  expect(sign('grep', { pattern: 'a', path: '.' })).toBe(sign('grep', { path: '.', pattern: 'a' }))
  expect(sign('delegate_agent', { target: 'Claude', prompt: 'Fix it.' })).toBe('delegate:claude:worktree_patch:Fix it.')
  expect(sign('read', null)).toBe('read:')
  // Commands are cut at 200 characters, so these two of 251 differ only in the digest put behind
  // the cut.
  const long = 'x'.repeat(250)
  expect(sign('shell', { command: `${long}1` })).not.toBe(sign('shell', { command: `${long}2` }))
})
