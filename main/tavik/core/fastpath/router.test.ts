import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { updateFastPathRule } from './admin.ts'
import type { FastPathLookupContext } from './lookup.ts'
import { type FastPathSituation, TavikFastPathRouter } from './router.ts'

/**
 * No repository is expected there, which is why the question about the branch in the table below
 * goes on to the model.
 */
const cwd = '/nowhere'

/**
 * The situation is spread both into the request and into the lookup context, so one object can set
 * fields of either kind. All calls share one conversation, which matters to tests that ask the
 * same router repeatedly.
 */
async function ask(
  router: TavikFastPathRouter,
  prompt: string,
  situation: FastPathSituation & FastPathLookupContext = {},
) {
  const verdict = await router.evaluate({
    prompt,
    conversationId: 'one',
    lookupContext: { cwd, ...situation },
    ...situation,
  })
  // Rules that aren't built in keep their full id, as 'mine.servus' does further down.
  return verdict.answer?.receipt.ruleId.replace('builtin.', '') ?? verdict.effectivePromptForLlm
}

const atWork = { hasActiveSubgoals: true }

// Each row holds a prompt, the expected outcome and, where needed, a situation. "tehre" is
// forgiven among other words, while "three" and "theme", also one edit away from "there", stand
// alone and are left as typed. A turnIndex of 1 means that the conversation is already under way.
// The prefix "/full" sends a prompt to the model without the prefix itself, but "/fuller" is an
// ordinary prompt.
test.each<[string, string, (FastPathSituation & FastPathLookupContext)?]>([
  ['hi are you tehre', 'phatic.presence'],
  ['Hello', 'phatic.greeting'],
  ['testing', 'phatic.ping'],
  ['heyyy', 'phatic.greeting'],
  ["how's it going?", 'phatic.greeting'],
  ['hey how are you', 'hey how are you', atWork],
  ['are you there', 'are you there', atWork],
  ['thx', 'phatic.thanks'],
  ['sounds good', 'phatic.ack_idle'],
  ['sounds good', 'sounds good', atWork],
  ['ok', 'ok'],
  ['what time is it?', 'lookup.time_date'],
  ['credits?', 'lookup.credits_usd', { localOnlyMode: true }],
  ['credits?', 'credits?', { localOnlyMode: false }],
  ['credits?', 'lookup.credits_usd', { localOnlyMode: false, creditsUsdMicros: 2_500_000 }],
  ...['sounds good', 'ping', 'hello', 'who are you?'].map((prompt): [string, string, FastPathSituation] => [
    prompt,
    prompt,
    { turnIndex: 1 },
  ]),
  ['what branch am i on?', 'what branch am i on?'],
  ...[
    'three',
    'theme',
    'live',
    'home',
    'git commit',
    'commit the latest',
    'check out main',
    "what's in this repo?",
  ].map((prompt): [string, string] => [prompt, prompt]),
  ...[
    'check my changes',
    'check my last commit',
    'is the remote active',
    'which remote are we using?',
    'what is inference?',
    'is my repo working',
    'is the session working',
  ].map((prompt): [string, string] => [prompt, prompt]),
  ['where is inference running?', 'lookup.model_and_host'],
  ['anyone home?', 'phatic.presence'],
  ['which gpu are you on?', 'lookup.model_and_host'],
  ['what time is it right now', 'lookup.time_date'],
  ['hi 修复登录', 'hi 修复登录'],
  ['привет', 'привет'],
  ['hi there', 'hi there', { hasAttachments: true }],
  ['/full hi are you tehre', 'hi are you tehre'],
  ['/fuller', '/fuller'],
])('%s is answered by, or goes to the model as, %s', async (prompt, expected, situation = {}) => {
  // A new router for every row keeps what one prompt leaves behind from touching the next.
  expect(await ask(new TavikFastPathRouter(), prompt, situation)).toBe(expected)
})

test('no rule of the program takes what is meant for a model', () => {
  // The 105 is the length of the corpus, so it has to change whenever a case is added there or
  // taken out.
  expect(new TavikFastPathRouter().registry.verifyAll()).toMatchObject({
    ok: true,
    antiHijackCasesChecked: 105,
    failures: [],
  })
})

test('a classifier finds the rule for what no matcher takes, when it is sure enough', async () => {
  const router = new TavikFastPathRouter()
  // Records each prompt that reaches the classifier, so that the end of the test can tell a
  // refused answer from a question that wasn't asked.
  const asked: string[] = []
  const named = { ruleId: 'builtin.phatic.greeting', confidenceBps: 9500 }
  // Hides the shared helper of the same name: this one sets a new classifier before each call and
  // gives the receipt instead of the id.
  const ask = async (prompt: string, leastBps?: number) => {
    router.setR2Classifier({
      async classify(text) {
        asked.push(text)
        return named
      },
      resolveRuleMinConfidenceBps: () => leastBps,
    })
    return (await router.evaluate({ prompt, lookupContext: {} })).answer?.receipt
  }
  // No classifier is set yet and no matcher knows the phrase. The same question is answered with
  // true once there is one.
  expect(router.mayAnswer('top of the morning')).toBe(false)
  expect(await ask('top of the morning')).toMatchObject({ ...named, tier: 'micro_classified' })
  expect(router.mayAnswer('top of the morning')).toBe(true)
  // The higher of the two limits counts, so 9500 isn't enough when the classifier demands 9900 for
  // the rule.
  expect(await ask('top of the morning', 9900)).toBeUndefined()
  expect(await ask('fix the top of the page')).toBeUndefined() // a verb that asks for work
  // A matcher takes this one first, so the receipt carries no confidence.
  expect(await ask('ping')).not.toHaveProperty('confidenceBps')
  // Fifteen words are one more than the classifier is given; at 74 characters the text is well
  // below the limit of 120.
  expect(await ask('word '.repeat(15))).toBeUndefined()
  // The prompt with the verb is in the list although it got no answer: the verb is weighed after
  // the classifier has named a rule.
  expect(asked).toEqual(['top of the morning', 'top of the morning', 'fix the top of the page'])
})

test('a question about git is answered from the repository, as far as git tells in time', async () => {
  const folder = openFolder()
  const git = (...args: string[]) => execFileSync('git', args, { cwd: folder })
  git('init', '-q', '-b', 'trunk')
  writeFileSync(path.join(folder, 'new.txt'), '')
  const provider = new TavikFastPathRouter().registry.getLookupProvider('git_readonly')
  // Calling the provider directly goes round the 150 ms cap of runLookupWithTimeout, so a slow
  // computer doesn't spoil the result.
  const unhurried = 60_000
  const look = () => provider?.execute({ cwd: folder }, unhurried)
  const changes = { untrackedCount: '1', compactFileList: '- `?? new.txt`' }
  // Nothing has been committed yet, so the branch exists in name only and the subject is a
  // substitute text.
  expect((await look())?.variables).toMatchObject({ branch: 'trunk', headSubject: '(no commits yet)', ...changes })
  git('add', '.')
  // Name and address are given on the command line, so the test doesn't depend on the git settings
  // of the computer.
  git('-c', 'user.name=Ann', '-c', 'user.email=ann@example.test', 'commit', '-qm', 'First')
  expect((await look())?.variables).toMatchObject({ headSubject: 'First', dirtySummary: 'clean working tree' })
  // Even with no time at all the branch has to be told.
  const hurried = await provider?.execute({ cwd: folder }, 0)
  expect(hurried?.variables.branch).toBe('trunk')

  // As newer versions of git do with `--ref-format=reftable`.
  const others = `PATH=\${PATH#*:} exec git "$@"`
  // Answers the question for the branch itself and hands other calls to the real git. For those it
  // first cuts its own folder off the front of PATH, or it would start itself again without end.
  const fake = `#!/bin/sh\ncase "$*" in *"symbolic-ref --short HEAD") echo table;; *) ${others};; esac`
  writeFileSync(path.join(folder, 'git'), fake, { mode: 0o755 })
  // With reftable this file holds just a placeholder, so the name has to come from the git
  // command.
  writeFileSync(path.join(folder, '.git/HEAD'), 'ref: refs/heads/.invalid\n')
  onTestFinished(() => void vi.unstubAllEnvs())
  // The folder goes first, so that its script is found before the real git.
  vi.stubEnv('PATH', [folder, process.env.PATH].join(path.delimiter))
  expect((await look())?.variables.branch).toBe('table')
})

/**
 * A valid rule that the tests below vary. It is limited to the first turn, and its priority of 200
 * can be changed without touching a built-in rule.
 */
const greeting = {
  id: 'mine.servus',
  version: 1,
  description: 'A greeting',
  tier: 'reflex_canned',
  mode: 'active',
  priority: 200,
  source: 'programmatic',
  preconditions: {
    maxChars: 40,
    maxWords: 4,
    turnScope: 'first_turn_only',
    allowWhenActiveSubgoals: false,
    allowWhenTainted: true,
  },
  matcher: { kind: 'exact_phrases', phrases: ['servus'] },
  lookup: { providerId: 'none', timeoutMs: 0, fallbackBehavior: 'render_without_lookup' },
  render: { variants: ['Servus!', 'Griaß di!'], rotation: 'deterministic_cycle' },
  postReplyHint: 'none',
  examples: { positive: ['Servus'], negative: ['Servus, fix it'] },
}

test('rules that programs add outlast a restart; bad ones are refused, and bad files are left out whole', async () => {
  const folder = openFolder()
  const { registry } = new TavikFastPathRouter({ folder })
  registry.registerRule(greeting)
  // Taking "ok" even while subgoals are active makes it collide with the corpus, where "ok" is
  // meant for the model.
  const greedy = {
    ...greeting,
    id: 'greedy',
    matcher: { kind: 'exact_phrases', phrases: ['servus', 'ok'] },
    preconditions: { ...greeting.preconditions, allowWhenActiveSubgoals: true },
  }
  expect(() => registry.registerRule(greedy)).toThrow('hijacked by [greedy]: "ok"')
  expect(() => registry.registerRule({ ...greeting, tier: 'fast' })).toThrow()
  expect(() => registry.unregisterRule('builtin.phatic.ping')).toThrow('cannot be deleted')
  // Written straight to the folder, past the checks of registerRule, so it is the loading that has
  // to catch it.
  writeFileSync(path.join(folder, 'fastpath.d', 'bad.json'), JSON.stringify(greedy))

  const router = new TavikFastPathRouter({ folder })
  expect(router.registry.getQuarantinedPacks()).toMatchObject([
    { reason: expect.stringContaining('anti_hijack_failed') },
  ])
  // The rule has survived the restart and still answers the first turn alone.
  expect([await ask(router, 'Servus'), await ask(router, 'Servus', { turnIndex: 1 })]).toEqual([
    'mine.servus',
    'Servus',
  ])
  const owner = { router, describePlace: async () => ({}) }
  expect(updateFastPathRule(owner, 'nobody', { priority: 1 })).toBe(null)
  // The priority is held at 1000, and the new mode puts the rule on trial: the test of a prompt
  // below still predicts its reply.
  expect(updateFastPathRule(owner, greeting.id, { mode: 'shadow', priority: 1500 })).toMatchObject({
    rule: { mode: 'shadow', priority: 1000 },
  })
  expect(await router.testPrompt('Servus', {})).toMatchObject({ verdict: 'shadow_log', predictedReply: 'Servus!' })
})

test('the rules of a project stay with it, whatever they call themselves', async () => {
  const [folder, workspaceCwd] = [openFolder(), openFolder()]
  mkdirSync(path.join(workspaceCwd, '.vantrel'))
  const rules = path.join(workspaceCwd, '.vantrel', 'fastpath.json')
  // The file calls its rule 'programmatic', the source that would normally be written to the
  // shared folder.
  writeFileSync(rules, JSON.stringify(greeting))
  const router = new TavikFastPathRouter({ folder, workspaceCwd })
  expect(await ask(router, 'Servus')).toBe('mine.servus')
  const own = { ...greeting, id: 'own', matcher: { kind: 'exact_phrases', phrases: ['moin'] } }
  // Registering another rule writes the shared folder anew. If the claim of the project's file
  // were believed, its rule would be written along with this one.
  router.registry.registerRule({ ...own, examples: { positive: ['Moin'], negative: ['Moin, fix it'] } })
  const elsewhere = new TavikFastPathRouter({ folder })
  // Without the workspace the project's rule is gone, while the registered one is found in the
  // folder.
  expect([await ask(elsewhere, 'Servus'), await ask(elsewhere, 'Moin')]).toEqual(['Servus', 'own'])

  // Whoever reads it would wait for ever.
  rmSync(rules)
  // Opening a named pipe for reading blocks until somebody writes to it, so the constructor has to
  // set the path aside without reading it.
  execFileSync('mkfifo', [rules])
  const { registry } = new TavikFastPathRouter({ folder, workspaceCwd })
  expect(registry.getQuarantinedPacks()).toMatchObject([{ filePath: rules }])
})

test.each([')', "'"])('a pasted text of any length holds nobody up, also one of %s', async (sign) => {
  const router = new TavikFastPathRouter()
  // The closing x keeps the long run from being the end of the text, the costly case for a pattern
  // that strips trailing signs. The trip through a Buffer gives one flat string, so V8's joining
  // of the pieces isn't part of the measured time.
  const prompt = Buffer.from(`x${sign.repeat(20_000_000)}x`).toString()
  const startedAt = performance.now()
  expect(router.mayAnswer(prompt)).toBe(false)
  const { verdict } = await router.evaluate({ prompt, conversationId: 'one', lookupContext: {} })
  expect(performance.now() - startedAt).toBeLessThan(500)
  expect(verdict).toBe('fallthrough')
})

test('a rule whose answers are often not wanted is put on trial, unless it is pinned', async () => {
  const folder = openFolder()
  const router = new TavikFastPathRouter({ folder })
  router.registry.registerRule(greeting)
  for (let answer = 0; answer < 10; answer++) await ask(router, 'Servus')
  // An opening like this right after an answer counts as a correction of it, and here it puts the
  // rule on trial.
  expect(await ask(router, 'Actually, look at the tests')).toBe('Actually, look at the tests')
  expect(router.registry.getRule(greeting.id)?.mode).toBe('shadow')
  expect(await ask(router, 'ping')).toBe('phatic.ping')
  expect(router.recordExplicitEscalation('builtin.phatic.ping')).toEqual({ demoted: false })
  // Ten greetings and one ping make 11 hits. The escalation is the one recorded for the ping, and
  // the correction is the "Actually" prompt.
  const counted = { totalHits: 11, totalExplicitEscalations: 1, totalImplicitCorrections: 1 }
  // A new router on the same folder shows that the counts and the demotion were stored.
  expect(new TavikFastPathRouter({ folder }).telemetry.snapshot()).toMatchObject({
    ...counted,
    autoDemotedRuleIds: [greeting.id],
  })
})

test('small talk that comes back to a slow model gives a rule on trial', () => {
  const turn = { prompt: 'hi world', reply: 'Hello!', ttftMs: 2000, toolCallsCount: 0 }
  const work = { ...turn, prompt: 'fix it' }
  // The two turns with a verb that asks for work are dropped, which leaves three alike; two would
  // be enough by default.
  const [found, ...others] = new TavikFastPathRouter().mineCandidates([turn, work, turn, work, turn])
  expect(others).toEqual([])
  expect(found).toMatchObject({
    sampleCount: 3,
    meanTtftMs: 2000,
    antiHijackPassed: true,
    suggestedRule: { id: 'mined.phatic.hi-world', mode: 'shadow', render: { variants: ['Hello!'] } },
  })
  // A rule takes the place of another one with its name.
  const inRussian = ['привет', 'спасибо'].flatMap((prompt) => [
    { ...turn, prompt },
    { ...turn, prompt },
  ])
  const ids = new TavikFastPathRouter().mineCandidates(inRussian).map(({ suggestedRule }) => suggestedRule.id)
  // Both ids keep their letters. If these were stripped, the two rules would share one id and the
  // second would replace the first.
  expect(ids).toEqual(['mined.phatic.привет', 'mined.phatic.спасибо'])
})

/**
 * Has to be called while a test runs, because the clean-up is tied to the end of that test.
 */
function openFolder(): string {
  const folder = mkdtempSync(path.join(tmpdir(), 'fast-path-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  return folder
}
