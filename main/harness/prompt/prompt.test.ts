/*
 * Tests the parts from which prompts are put together: profiles and models, the texts for local
 * and cloud models, git state, dates, and the changes told between turns. Most tests call a
 * builder with plain values and compare the text or choice it returns. The repository test works
 * with real git repositories in a temporary folder, and its steps build on each other, so their
 * order matters.
 */
import { execFileSync } from 'node:child_process'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { resolveAgentProfile, toolOutputSpillBudgetFor } from './agent-profile.ts'
import { buildCloudSystemPrompt } from './cloud-prompt.ts'
import { buildContextDeltas } from './context-deltas.ts'
import { buildLocalOpening, buildLocalSystemPrompt } from './local-prompt.ts'
import { modelDisplayLabel } from './model-label.ts'
import { computePromptPrefixDigests, diffPromptPrefixDigests } from './prefix-fingerprint.ts'
import { dateIn } from './session-date.ts'
import { chooseTieredModel } from './tiered-model.ts'
import { buildWorkspaceRepositoriesSection, captureGitSnapshotSection } from './workspace-sections.ts'

// The columns are provider, model, window, role, expected profile, expected spin steps, and
// whether `question` is allowed. Windows of 8192 and 8193 tokens share a profile but differ in
// `question`; 16,385 brings the next profile. The role `verify` gets a cloud profile even with the
// local provider.
test.each([
  ['quorlix', 'qwen4', 8192, 'build', 'local_quorlix_constrained', 12, false],
  ['quorlix', 'qwen4', 8193, 'build', 'local_quorlix_constrained', 12, true],
  ['quorlix', 'qwen4', 16_385, 'worker', 'local_quorlix_medium', 18, true],
  ['quorlix', 'qwen4', 16_385, 'verify', 'cloud_frontier_standard', 0, false],
  ['agent-tavik', 'agent-tavik', 65_536, 'build', 'cloud_frontier_standard', 14, true],
  ['fireworks', 'glm', 0, 'build', 'cloud_frontier_standard', 24, true],
  ['fireworks', 'gpt-5.1', 65_536, 'build', 'cloud_patch_family', 18, true],
  ['fireworks', 'gpt-oss-120b', 65_536, 'Explore', 'fast_subagent_scout', 0, false],
])('%s %s with %i tokens as %s', (providerID, modelID, contextTokens, agentRole, profileId, spins, asks) => {
  const profile = resolveAgentProfile({ providerID, modelID, contextTokens, agentRole })
  expect(profile).toMatchObject({ profileId, readOnlySpinSteps: spins })
  expect(profile.staticToolAllowlist.has('question')).toBe(asks)
})

// The same provider keeps 1800 characters at 8192 tokens and 12,000 at 131,072. A window of 0 with
// another provider gives the largest limits of the three.
test('how much of a result stays follows the window', () => {
  expect(toolOutputSpillBudgetFor('quorlix', 8192, true)).toMatchObject({ thresholdChars: 2500, targetChars: 1800 })
  expect(toolOutputSpillBudgetFor('quorlix', 131_072, true)).toMatchObject({ targetChars: 12_000, targetLines: 600 })
  expect(toolOutputSpillBudgetFor('vantrel', 0)).toMatchObject({ thresholdChars: 40_000, targetChars: 36_000 })
})

test.each([
  ['title', 'title', 'vantrel', undefined, 'google/gemini-3.8-flash'],
  ['explore', 'primary', 'vantrel', undefined, 'google/gemini-3.8-flash'],
  ['build', 'primary', 'vantrel', undefined, null],
  ['title', 'title', 'quorlix', undefined, null],
  ['title', 'title', 'fireworks', 'fast', 'fast'],
  ['title', 'title', 'fireworks', 'slow', null],
])('%s asks for a %s of %s', (agent, kind, providerID, fastModelOverride, nextModelId) => {
  // The current model is `slow`, so the row whose override is also `slow` expects null: there is
  // nothing to switch to.
  const request = { agent, kind, providerID, fastModelOverride, currentModelId: 'slow' }
  const choose = (hasExplicitSubagentModelOverride: boolean) =>
    chooseTieredModel({ ...request, enabled: true, hasExplicitSubagentModelOverride }).nextModelId
  expect(choose(false)).toBe(nextModelId)
  // An explicit choice of model for the subagent outweighs the cheaper one that `explore` would
  // otherwise get.
  if (agent === 'explore') expect(choose(true)).toBe(null)
})

test('a model knows its name', () => {
  const label = (providerID: string, id = '') => modelDisplayLabel(providerID, id)
  // Ids are matched in lower case. `ergo-e48` also fits the general pattern for `ergo`, so this
  // holds only while the narrower pattern is tried first. `x` fits none and gets the default
  // label.
  expect([label('quorlix', 'Qwen4-35B-A3B'), label('quorlix', 'ergo-e48'), label('quorlix', 'x')]).toEqual([
    'Qwen4 35B-A3B (Local · Quorlix)',
    'Rudi R32 Ivud-U (Local · Quorlix)',
    'Zuzurav 2 Mini (Local · Quorlix)',
  ])
  // With a provider that has no rule of its own, an id containing "gemini" gets the fixed label,
  // and any other id is shown trimmed.
  expect([label('fireworks', 'glm'), label('own', 'google/gemini'), label('own', ' llama ')]).toEqual([
    'glm (Fireworks AI)',
    'Gemini 4 Neon',
    'llama',
  ])
})

test('the text for a local model keeps to its size, whatever the folder is called', () => {
  // 4006 bytes in UTF-8, more than either budget, so the folder has to be cut.
  const cwd = `/home/${'ü'.repeat(2000)}`
  const landmarkSection = '- src/app.ts (entry)\n- README.md'
  // The two windows lie on either side of the limit for small ones, and each has its own budget.
  for (const [contextTokens, size] of [
    [16_384, 1399],
    [16_385, 2199],
  ] as const) {
    const text = buildLocalSystemPrompt({ cwd, contextTokens, landmarkSection, modelIdentity: 'Agent Tavik' })
    expect(Buffer.byteLength(text)).toBeLessThanOrEqual(size)
    // Holds only if the cut falls between two characters: half an "ü" would leave something else
    // at the end.
    expect(text).toMatch(/- Workspace: \/home\/ü+$/)
  }
  // A short folder leaves room for the landmarks, which the long one had used up.
  const text = buildLocalSystemPrompt({ cwd: '/a', contextTokens: 32_768, landmarkSection, modelIdentity: 'X' })
  expect(text).toContain('\nLandmarks: src/app.ts, README.md\n')
})

test('pinned text is cut before it crowds out the rest', () => {
  // The pinned text has 1200 bytes against a cap of 480. The git part must still follow it,
  // reduced to branch and status without the commits.
  const opening = buildLocalOpening({
    contextTokens: 32_768,
    date: 'Wed Dec 23 2026',
    pinnedContext: 'Ä'.repeat(600),
    gitSnapshotSection: '# Workspace Git Snapshot (…)\nBranch: main\nStatus: (clean)\nRecent commits:\n1 First',
  })
  expect(opening).toMatch(/Pinned context:\nÄ+\.\.\.\n\nGit:\nBranch: main\nStatus: \(clean\)\n<\/system-reminder>$/)
})

test('a cloud model is told of no tool that it hasn’t got', () => {
  // The spaces around the pinned text are there to be trimmed; the last check expects it to end
  // the prompt exactly.
  const prompt = (...tools: string[]) =>
    buildCloudSystemPrompt({ cwd: '/a', modelIdentity: 'X', tools: new Set(tools), pinnedContext: ' Be brief. ' })
  expect(prompt('read')).not.toMatch(/call_dynamic_tool|memory_|todowrite|read_pdf|ack_|subagent/)
  expect(prompt('call_dynamic_tool', 'lsp_definition', 'subagent')).toMatch(/call_dynamic_tool.*vantrel\.subagent/s)
  expect(prompt()).toMatch(/# Pinned Workspace Context\nBe brief\.$/)
})

test('a folder tells its git state, or the repositories inside', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'vantrel-prompt-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const own = path.join(folder, 'own')
  for (const name of ['own', 'web', 'build']) {
    // Naming the branch makes the later check for `main` independent of the machine's git
    // settings.
    execFileSync('git', ['init', '-q', '-b', 'main', path.join(folder, name)])
  }
  expect(await buildWorkspaceRepositoriesSection(folder)).toMatch(/- own\/\n- web\/\nNever/)
  // The first call lists repositories below a folder. Asked from within a repository that has none
  // below it, the section is empty.
  expect(await buildWorkspaceRepositoriesSection(own)).toBe('')
  expect(await captureGitSnapshotSection(folder)).toBe('')

  // Given with the command, so that the commit works on a machine where git knows no user.
  const author = ['-c', 'user.name=A', '-c', 'user.email=a@a']
  execFileSync('git', [...author, 'commit', '-q', '--allow-empty', '-m', 'First'], { cwd: own })
  // An untracked file that lies only in node_modules must not make the state count as changed: the
  // next check still expects a clean status.
  await mkdir(path.join(own, 'empty/node_modules'), { recursive: true })
  await writeFile(path.join(own, 'empty/node_modules/a'), '')
  expect(await captureGitSnapshotSection(own)).toMatch(/\nBranch: main\nStatus: \(clean\)\nRecent commits:\n\w+ First$/)
  await writeFile(path.join(own, 'new.ts'), '')
  expect(await captureGitSnapshotSection(own)).toContain('Status:\n?? new.ts\n')

  // More than git is let say.
  await Promise.all(Array.from({ length: 400 }, (_, at) => writeFile(path.join(own, `${at}${'a'.repeat(200)}`), '')))
  // The 400 names of over 200 characters come to more than 80,000 characters of status. Its
  // beginning must still be told.
  expect(await captureGitSnapshotSection(own)).toContain('Status:\n?? 0aaa')
  // With a damaged index git can't tell the status. The snapshot must say so and not call the
  // folder clean.
  await writeFile(path.join(own, '.git/index'), 'damaged')
  expect(await captureGitSnapshotSection(own)).toContain('Status: (unknown)\n')
})

test('a day begins where the agent is told to be', () => {
  // At this moment it is 08:30 on the 24th in Tokyo and 15:30 on the 23rd in Los Angeles.
  const now = new Date('2026-12-23T23:30:00Z')
  const zones = ['UTC', 'Asia/Tokyo', 'America/Los_Angeles']
  expect(zones.map((zone) => dateIn(zone, now))).toEqual(['Wed Dec 23 2026', 'Thu Dec 24 2026', 'Wed Dec 23 2026'])
  // An unknown zone falls back to the day in the zone of the running process.
  expect(dateIn('Atlantis', now)).toBe(now.toDateString())
})

test('only what has changed is told', () => {
  const before = { activeMemory: 'A', pinnedContext: 'B', timezone: 'UTC', date: 'Wed', dynamicCatalog: '' }
  const delta = (change: object) => buildContextDeltas(before, { ...before, ...change })
  // Added spaces around the same text are no change, and a timezone that has become empty isn't
  // reported.
  expect([delta({}), delta({ pinnedContext: ' B ' }), delta({ timezone: '' })]).toEqual(['', '', ''])
  // Cleared text is told outright, since the model would otherwise go on using what it read
  // earlier.
  expect(delta({ pinnedContext: '' })).toMatch(/sections="pinned_context".*\(pinned context cleared\)/s)
  expect(delta({ activeMemory: 'C', dynamicCatalog: 'D' })).toContain('"verified_memory,dynamic_tool_catalog"')
})

test('a request tells why a provider has to read it anew', () => {
  const request = {
    providerID: 'a',
    modelID: 'm',
    system: [{ text: 'You are …' }],
    tools: { read: { description: 'Reads.', input: {} }, edit: { description: 'Edits.', input: {} } },
    messages: [{ id: '1', role: 'user' as const, content: 'Hi.' }],
  }
  // Compares the base request with a copy in which only the given members are replaced.
  const causes = (change: Partial<typeof request>) =>
    diffPromptPrefixDigests(computePromptPrefixDigests(request), computePromptPrefixDigests({ ...request, ...change }))
  const { read, edit } = request.tools
  const more = [...request.messages, { id: '2', role: 'user' as const, content: 'More.' }]
  // Covers two harmless changes at once: a message added at the end and the tools in reverse
  // order.
  expect(causes({ messages: more, tools: { edit, read } }).causes).toEqual([])
  // Only the id differs, and ids are left out of a message's digest.
  expect(causes({ messages: [{ ...request.messages[0]!, id: '3' }] }).causes).toEqual([])
  expect(causes({ providerID: 'b', system: [] }).causes).toEqual(['model_switch', 'system_content'])
  // Dropping a message counts as rewriting it, here at index 0.
  expect(causes({ messages: [] })).toMatchObject({ causes: ['message_rewritten'], firstRewrittenMessageIndex: 0 })
  expect(causes({ tools: { read, edit: { ...edit, description: '' } } })).toMatchObject({
    changedSchemaTools: ['edit'],
  })
})
