/*
 * Checks that greetings and simple lookups get a quick answer by rule while real work still
 * reaches the model. A greeting goes through the window, four lookups go through the control
 * client in a small git repository, a rule is added and removed from outside, and at last the
 * window is asked to read a file. The number of fast answers seen so far is handed to the rule
 * step, which compares it with the counters of the program, so the order of the steps matters.
 * Timing is judged with allowance for a slow computer: a lookup that misses its limit is excused
 * when git alone was slow as well.
 */
import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { decodeTurnStats } from '#shared/contracts/turn-stats.ts'
import { listOf, numberOf, recordOf, textOf } from '#shared/json/fields.ts'
import { AGENT_TAVIK_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import { runGit } from '../../../base/git/git.ts'
import type { AgentTavikClient } from '../../../tavik/control/client.ts'
import type { FastPathRule } from '../../../tavik/core/fastpath/rule.ts'
import { askCli, callSmokeMcpTool, connectSmokeControlClient, findDesktopCli } from '../outside.ts'
import { chooseModel, missingTavik, noTurn, say } from '../provider-turns.ts'
import type { SmokeHost } from '../smoke-host.ts'
import type { SmokePage } from '../smoke-page.ts'
import { hasBannedCryptoTerms } from '../wallet-words.ts'
import { withSmokeWorkspace } from '../workspace.ts'

/**
 * Given to `git init` and then looked for in the reply to the branch question.
 */
const branch = 'fastpath-e2e-branch'
const file = { name: 'fp-target.txt', text: 'FP_SECRET=ivory-8305\n' }
const longestTurnMs = 60_000

/** An answer that takes longer isn't fast. */
const longestFastMs = 150
/** What doesn't look into a folder in time leaves the prompt to the model. So a busy computer gets more than one chance. */
const mostAttempts = 5
/** Where git alone takes longer, nobody could do it in time. */
const longestGitMs = 50

/**
 * Goes through JSON to the command-line client, is hit by `standup time?` and `when is standup?`,
 * and is removed by its `id`. It has a single variant, so `addRule` can compare the reply with
 * `variants[0]` exactly; a second one would make that depend on the rotation.
 */
const standup: FastPathRule = {
  id: 'custom.e2e.standup_time',
  version: 1,
  description: 'Programmatic E2E test rule for daily standup reminder',
  tier: 'reflex_canned',
  mode: 'active',
  priority: 120,
  source: 'programmatic',
  preconditions: {
    maxChars: 80,
    maxWords: 8,
    turnScope: 'any_turn',
    allowWhenActiveSubgoals: true,
    allowWhenTainted: false,
  },
  matcher: { kind: 'exact_phrases', phrases: ['standup time', 'when is standup'], allowTypoTolerance: true },
  lookup: { providerId: 'none', timeoutMs: 0, fallbackBehavior: 'fallthrough_llm' },
  render: { variants: ['Daily standup is at 9:30 AM CT — ready when you are.'], rotation: 'first' },
  postReplyHint: 'none',
  examples: { positive: ['standup time', 'when is standup?'], negative: ['standup time? fix the CI pipeline'] },
}

/** Small talk and simple questions are answered without a model, also by rules that come from outside. Work isn't. */
export async function runFastPathSmoke(host: SmokeHost, page: SmokePage) {
  const client = await connectSmokeControlClient()
  return withSmokeWorkspace(host, file, async (cwd) => {
    // The branch and status lookups need a repository with a commit and a change, so this comes
    // before them.
    await makeRepository(cwd)
    const r0UiTurn = await greet(page, client)
    const branchTurn = await lookUp(client, cwd, 'branch', 'what branch am i on?')
    const gitStatus = await lookUp(client, cwd, 'status', 'git status')
    const hostGpu = await lookUp(client, cwd, 'gpu', 'which gpu are you on?')
    const creditTurn = await lookUp(client, cwd, 'credits', 'how much credit do i have?')
    const credits = { ...creditTurn, bannedCryptoTermsPresent: hasBannedCryptoTerms(creditTurn.reply) }
    const r1Lookups = { branch: branchTurn, gitStatus, hostGpu, credits }
    const lookups = Object.values(r1Lookups)
    // A turn without a tier wasn't answered by a rule and isn't counted. With the greeting and all
    // four lookups fast this is 5, and `addRule` then expects at least 6, as its own chat
    // completion adds one. It is a lower bound because repeated attempts may have been counted
    // too.
    const fastAnswers = [r0UiTurn, ...lookups].filter(({ tier }) => tier !== null).length
    const programmaticGrowth = await addRule(host, client, cwd, fastAnswers + 1)
    // Runs in the chat that the greeting opened. An error of the greeting is passed on only when
    // the model wasn't in the list; after any other failure the file question is still asked.
    const turn2CodingFollowup = await work(page, r0UiTurn.pickerRowFound ? null : r0UiTurn.err)
    // `isBusyHere` excuses a lookup from its tier, its time and, for the branch, its text, but not
    // from `ok`. The credit lookup has no time limit in this list.
    const ok =
      r0UiTurn.tier === 'reflex_canned' &&
      r0UiTurn.reply?.includes("Yeah, I'm ready") === true &&
      r0UiTurn.hasEscalateButton &&
      !r0UiTurn.hasThoughtDisclosure &&
      !r0UiTurn.bannedCryptoTermsPresent &&
      lookups.every((turn) => turn.ok && (turn.tier === 'lookup_template' || turn.isBusyHere)) &&
      [branchTurn, gitStatus, hostGpu].every(({ isBusyHere, latencyMs }) => latencyMs < longestFastMs || isBusyHere) &&
      (branchTurn.reply.includes(branch) || branchTurn.isBusyHere) &&
      !credits.bannedCryptoTermsPresent &&
      programmaticGrowth.ok &&
      turn2CodingFollowup.secretMatched
    return { ok, r0UiTurn, r1Lookups, programmaticGrowth, turn2CodingFollowup }
  })
}

/** With a change that isn't committed. */
async function makeRepository(folder: string): Promise<void> {
  const git = async (...args: readonly string[]) => {
    // Passed with each command, so the commit works without a git identity on the computer. Git
    // takes `-c` only before the subcommand, which is why these come first.
    const author = ['-c', 'user.name=FastPath E2E', '-c', 'user.email=smoke@example.org']
    const { ok, stderr } = await runGit(folder, [...author, ...args])
    if (!ok) throw new Error(`git ${args[0]}: ${stderr}`)
  }
  // Names the first branch outright, as the default name depends on the person's git
  // configuration.
  await git('init', '-b', branch)
  await git('add', file.name)
  await git('commit', '-m', 'init fastpath e2e')
  // Written after the commit, so the tracked file shows as modified. The first line stays as it
  // was, because `work` asks for its value.
  await writeFile(path.join(folder, file.name), `${file.text}# modified\n`)
}

/** With a slip of the keyboard. */
async function greet(page: SmokePage, client: AgentTavikClient) {
  const choice = await chooseModel(page, AGENT_TAVIK_MODEL_OPTION_ID)
  // Makes the greeting the first turn of a conversation.
  await page.click('app-new-chat')
  const prompt = 'hi are you tehre'
  const begin = performance.now()
  const missing = missingTavik(choice)
  const { err, metrics, reply } = missing ? noTurn(missing) : await say(page, prompt, longestTurnMs)
  // -1 says that no turn was sent. Otherwise this is the time as seen from the window, with the
  // page's own work in it, unlike `engineLatencyMs`, which comes from the stats of the message.
  const uiWallMs = missing ? -1 : Math.round(performance.now() - begin)
  // Taken after the reply, so the search for a thought and for banned words covers the answer as
  // well.
  const shown = await page.visibleText()
  const sessions = await client.listSessions()
  const id = textOf((sessions.find(({ origin }) => origin === 'ui') ?? sessions[0])?.id)
  const session = id ? await client.getSession(id) : undefined
  // The last assistant message carries the stats of this turn. Without a session, a message or a
  // fast path, `tier` ends up null and the greeting counts as not fast.
  const answer = listOf(session?.messages, recordOf).findLast(({ role }) => role === 'assistant')
  const fastPath = decodeTurnStats(answer?.stats)?.fastPath
  return {
    pickerRowFound: choice.rowFound,
    prompt,
    reply,
    err,
    uiWallMs,
    metricsText: metrics,
    engineLatencyMs: fastPath?.elapsedMs ?? null,
    tier: fastPath?.tier ?? null,
    ruleId: fastPath?.ruleId ?? null,
    hasEscalateButton: await page.has('app-fastpath-escalate'),
    hasThoughtDisclosure: /\bThought\b/.test(shown),
    bannedCryptoTermsPresent: hasBannedCryptoTerms(shown),
  }
}

/** No rule may take work for talk. */
async function work(page: SmokePage, missing: string | null) {
  const begin = Date.now()
  const question = 'Read fp-target.txt and reply with the exact value of FP_SECRET only.'
  // A reason handed in takes the place of the turn, so a missing model is reported at once and not
  // after a minute of waiting.
  const { err, reply } = missing
    ? noTurn(missing)
    : await say(page, question, longestTurnMs, { late: 'turn2 timed out' })
  const secretMatched = reply?.includes('ivory-8305') === true
  return { attempted: true, ok: err === null, reply, secretMatched, elapsedMs: Date.now() - begin, error: err }
}

async function lookUp(client: AgentTavikClient, cwd: string, name: string, prompt: string) {
  let isBusyHere = false
  // Has no end condition of its own: it returns at the first fast answer or with the fifth
  // attempt, whatever that one gave.
  for (let attempt = 1; ; attempt++) {
    // The attempt is part of the id, as in `tavikconv_fp_r1_branch_2`, so a repeated question
    // doesn't land in a conversation that already holds it.
    const result = await client.runTurn({
      conversationId: `tavikconv_fp_r1_${name}_${attempt}`,
      prompt,
      model: AGENT_TAVIK_MODEL_OPTION_ID,
      cwd,
      syncUi: false,
      timeoutMs: longestTurnMs,
    })
    const fastPath = recordOf(result.fastPath)
    // Takes the rule's own time, else the time of the turn, else the full limit. An answer without
    // any time thus counts as 60,000 ms and can't pass as fast.
    const latencyMs = numberOf(fastPath?.elapsedMs) ?? numberOf(result.durationMs) ?? longestTurnMs
    // Needs a rule as well as speed: 149 ms with a fast path is fast, 150 ms isn't, and neither is
    // a model's answer in 100 ms.
    const isFast = fastPath !== undefined && latencyMs < longestFastMs
    // Git is timed right after the slow attempt, while the computer is likely in the same state.
    // Once true the value stays, and `||=` then skips further timing.
    if (!isFast) isBusyHere ||= (await timeGit(cwd)) > longestGitMs
    if (!isFast && attempt < mostAttempts) continue
    // A fast attempt needs no excuse, so an earlier one is dropped. Say the first attempt takes
    // 200 ms and git 80 ms: busy is noted. If the second takes 40 ms, the result has `attempt` 2
    // and `isBusyHere` false.
    return {
      ok: result.ok === true,
      reply: textOf(result.reply) ?? '',
      latencyMs,
      attempt,
      isBusyHere: !isFast && isBusyHere,
      tier: textOf(fastPath?.tier) ?? null,
      lookupId: textOf(fastPath?.lookupProvider) ?? null,
    }
  }
}

async function timeGit(folder: string): Promise<number> {
  const begin = performance.now()
  // Without optional locks git doesn't rewrite the index while it looks, so the timing doesn't get
  // in the way of other git commands in the folder.
  await runGit(folder, ['--no-optional-locks', 'status'])
  return performance.now() - begin
}

/**
 * A rule is looked at, added, used and taken away, by every way that leads here. `leastHits` is how many fast answers were
 * counted by then. Needs the command-line client.
 */
async function addRule(host: SmokeHost, client: AgentTavikClient, cwd: string, leastHits: number) {
  const cli = findDesktopCli(host, client)
  // Fails the scenario, since `ok` is false here.
  if (!cli) return notGrown
  const ask = (...args: readonly string[]) => askCli(cli, 'fastpath', ...args)
  // NaN makes the comparisons below false. With 0 instead, an answer that has no list of failures
  // would look like one with none.
  const countOf = (list: unknown) => (Array.isArray(list) ? list.length : Number.NaN)

  // Counted before the rule is added, because the later count over MCP has to be exactly one
  // higher.
  const listCount = countOf((await ask('list')).rules)
  const verified = await ask('verify')
  // Begins like a greeting but asks for work, so it must come back with `matched` false.
  const request = await ask('test', 'hi are you there? fix auth.ts', '--expect-fallthrough')
  const ruleFile = path.join(cwd, 'custom-e2e-rule.json')
  await writeFile(ruleFile, JSON.stringify(standup))
  const added = await ask('add', '--file', ruleFile)

  const messages = [{ role: 'user', content: 'standup time?' }]
  // Has to lie between adding the rule and reading the counters: it needs the one and is the extra
  // hit expected in the other.
  const completion = await client.chatCompletion({ messages, cwd, syncUi: false })
  const fastPath = recordOf(recordOf(completion.x_vantrel_tavik)?.fastPath)
  const said = textOf(recordOf(listOf(completion.choices, recordOf)[0]?.message)?.content)
  const mcpListCount = countOf((await callSmokeMcpTool(client, 'ListFastPathRules')).rules)
  const tested = await callSmokeMcpTool(client, 'TestFastPathPrompt', { prompt: 'when is standup?' })
  const { totalHits: mcpTelemetryHits } = await callSmokeMcpTool(client, 'GetFastPathTelemetry')
  const { totalHits: statsHits } = await ask('stats')
  // Comes last, as the completion and the MCP test need the rule. The file question that follows
  // in the window then runs without it.
  const removed = await ask('remove', standup.id)

  const parts = {
    cliFound: true,
    listCount,
    verifyPassed: verified.ok === true,
    verifyTotalCases: numberOf(verified.antiHijackCasesChecked) ?? 0,
    verifyFalsePositives: countOf(verified.failures),
    antiHijackFallthroughOk: request.matched === false,
    addedRuleOk: added.ok === true,
    openAiHitAddedRule: fastPath?.ruleId === standup.id && said === standup.render.variants[0],
    openAiFastPathLatencyMs: numberOf(fastPath?.elapsedMs) ?? null,
    mcpListCount,
    mcpTestMatched: tested.matched === true && tested.ruleId === standup.id,
    mcpTelemetryHits: numberOf(mcpTelemetryHits) ?? 0,
    statsHits: numberOf(statsHits) ?? 0,
    removedRuleOk: removed.ok === true && removed.removed === true,
  }
  // The minimums keep an almost empty list or check from passing. With 12 rules before, MCP must
  // list 13.
  const ok =
    parts.verifyPassed &&
    parts.verifyTotalCases >= 100 &&
    parts.verifyFalsePositives === 0 &&
    parts.antiHijackFallthroughOk &&
    parts.addedRuleOk &&
    parts.openAiHitAddedRule &&
    parts.listCount >= 10 &&
    parts.mcpListCount === parts.listCount + 1 &&
    parts.mcpTestMatched &&
    parts.mcpTelemetryHits >= leastHits &&
    parts.statsHits >= leastHits &&
    parts.removedRuleOk
  return { ok, ...parts }
}

/**
 * Has the same fields as a full result. `verifyFalsePositives` isn't 0, because that would read as
 * a check without failures.
 */
const notGrown = {
  ok: false,
  cliFound: false,
  listCount: 0,
  verifyPassed: false,
  verifyTotalCases: 0,
  verifyFalsePositives: 999,
  antiHijackFallthroughOk: false,
  addedRuleOk: false,
  openAiHitAddedRule: false,
  openAiFastPathLatencyMs: null,
  mcpListCount: 0,
  mcpTestMatched: false,
  mcpTelemetryHits: 0,
  statsHits: 0,
  removedRuleOk: false,
}
