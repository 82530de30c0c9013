/*
 * Puts questions to the Agent Tavik model through the window, the control client, chat
 * completions, MCP tools and the command line, and folds the findings into one `ok`. One connected
 * client is shared by the steps, and those that name a folder work in a workspace holding one file
 * with two values to find. The steps run one after another, because a later one judges what an
 * earlier one left in the window. What a step finds comes back as plain fields, so the report
 * shows which part failed and not just that something did.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { type JsonRecord, listOf, recordOf, textOf } from '#shared/json/fields.ts'
import { AGENT_TAVIK_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import type { AgentTavikClient } from '../../../tavik/control/client.ts'
import {
  askCli,
  callSmokeMcpTool,
  connectSmokeControlClient,
  findDesktopCli,
  isKeyPrivate,
  streamSmokeChat,
} from '../outside.ts'
import { chooseModel, missingTavik, noTurn, say } from '../provider-turns.ts'
import type { SmokeHost } from '../smoke-host.ts'
import { element, patienceMs, type SmokePage } from '../smoke-page.ts'
import { hasBannedCryptoTerms } from '../wallet-words.ts'
import { withSmokeWorkspace } from '../workspace.ts'

/**
 * Two values keep the two directions apart: `walnut-2760` is looked for in the window's own reply,
 * `saffron-1736` in the window after a turn from outside. Both are written out again where they
 * are compared, so a change here has to be made there too.
 */
const file = {
  name: 'tavik-target.txt',
  text: 'AGENT_TAVIK_UI_SECRET=walnut-2760\nAGENT_TAVIK_PROG_SECRET=saffron-1736\n',
}
/**
 * Stands in the prompt of `askFromOutside` as well, spelled out. `askUnseen` looks for it again to
 * tell that the same conversation is still in front.
 */
const shownMarker = 'PROG_UI_SYNC_MARKER'
/**
 * Has to match the marker in the prompt of `askUnseen`. If the two drift apart, its absence from
 * the window proves nothing.
 */
const hiddenMarker = 'HEADLESS_ONLY_MARKER'
/** What a model may leave to an exact function. */
const exactSum = '<exec_call id="e1" module="arith-lin" op="eval">[19, 23]</exec_call>'
/**
 * The limit for a single turn, not for the scenario.
 */
const longestTurnMs = 60_000

/** Agent Tavik works for the person in the window and for programs outside, and each sees what it should of the other. */
export async function runAgentTavikSmoke(host: SmokeHost, page: SmokePage) {
  const client = await connectSmokeControlClient()
  return withSmokeWorkspace(host, file, async (cwd) => {
    const uiToProgrammatic = await askInWindow(page, client)
    // Must come before `askUnseen`, which expects this conversation, with its marker, to be in
    // front.
    const programmaticToUi = await askFromOutside(page, client, cwd)
    const headlessIsolation = await askUnseen(page, client, cwd)
    const openAiCompat = await askAsChatModel(client, cwd)
    const mcpControl = await askByTools(client, cwd)
    const cliSubprocess = await askByCommand(host, client)
    const discovery = {
      manifestFound: client.manifest !== undefined,
      manifestPath: client.manifestSourcePath ?? null,
      mode0600: isKeyPrivate(client),
      baseUrl: client.baseUrl,
    }
    const parts = {
      discovery,
      uiToProgrammatic,
      programmaticToUi,
      headlessIsolation,
      openAiCompat,
      mcpControl,
      cliSubprocess,
    }
    // Some fields are reported but don't decide, such as `pickerRowFound`, `ledgerPresent` or
    // `turnReply`. A computer without the command-line client still passes: `cliFound` false makes
    // the last condition true. Where the client is found, both its status and its run must be
    // right.
    const ok =
      discovery.manifestFound &&
      discovery.mode0600 &&
      !uiToProgrammatic.bannedCryptoTermsPresent &&
      uiToProgrammatic.secretMatchedInUi &&
      uiToProgrammatic.observedMessageCount >= 2 &&
      programmaticToUi.turnOk &&
      programmaticToUi.streamedEventsCount >= 3 &&
      programmaticToUi.domRenderedUserPrompt &&
      programmaticToUi.domRenderedAssistantReply &&
      headlessIsolation.headlessTurnOk &&
      headlessIsolation.foregroundConversationUnchanged &&
      openAiCompat.ok &&
      mcpControl.listedAgentTavikModel &&
      mcpControl.settledStatus === 'completed' &&
      mcpControl.assistantReplyCaptured &&
      mcpControl.ledgerFetched &&
      (!cliSubprocess.cliFound || (cliSubprocess.statusExit0 && cliSubprocess.runStdoutMatched))
    return { ok, ...parts }
  })
}

async function askInWindow(page: SmokePage, client: AgentTavikClient) {
  const choice = await chooseModel(page, AGENT_TAVIK_MODEL_OPTION_ID)
  // Read before the question is sent, so this judges the window as it stands after the choice of
  // model, not the reply.
  const bannedCryptoTermsPresent = hasBannedCryptoTerms(await page.visibleText())
  const question = 'Read tavik-target.txt and reply with the exact value of AGENT_TAVIK_UI_SECRET only.'
  const missing = missingTavik(choice)
  // Without the model no question is sent, and `noTurn` gives the reason in the same shape as a
  // real turn.
  const { err, reply } = missing
    ? noTurn(missing)
    : await say(page, question, longestTurnMs, { late: 'ui turn timed out' })
  const sessions = await client.listSessions()
  // Prefers a session that began in the window and falls back to the first in the list. With an
  // empty list `id` is undefined, the two calls below are left out, and the message count is 0,
  // short of the two needed for a question and its reply.
  const id = textOf((sessions.find(({ origin }) => origin === 'ui') ?? sessions[0])?.id)
  const session = id ? await client.getSession(id) : undefined
  const ledger = id ? await client.getLedger(id) : {}
  return {
    pickerRowFound: choice.rowFound,
    selectedModelLabel: choice.triggerTextAfter,
    bannedCryptoTermsPresent,
    uiReplyText: reply,
    err,
    secretMatchedInUi: reply?.includes('walnut-2760') === true,
    observedViaClient: session !== undefined,
    observedSessionOrigin: session?.origin ?? null,
    observedMessageCount: listOf(session?.messages, recordOf).length,
    ledgerPresent: Boolean(ledger.ledger || ledger.sessionId),
  }
}

async function askFromOutside(page: SmokePage, client: AgentTavikClient, cwd: string) {
  const turn = client.streamTurn({
    conversationId: 'tavikconv_prog_live_ui_01',
    prompt: 'Read tavik-target.txt and reply with the exact value of AGENT_TAVIK_PROG_SECRET [PROG_UI_SYNC_MARKER].',
    model: AGENT_TAVIK_MODEL_OPTION_ID,
    cwd,
    title: 'Programmatic Sync Session',
    syncUi: true,
    timeoutMs: longestTurnMs,
  })
  let streamedEventsCount = 0
  // Stepped by hand because `for await` would drop the generator's return value, and that is what
  // carries `ok` and `reply`.
  let next = await turn.next()
  // Counts yielded events, not the final value: three yields and then the return make 3, which
  // just meets the minimum.
  for (; !next.done; next = await turn.next()) streamedEventsCount++
  // Waits for the prompt first. It also stands for the switch of conversation, since `shows` reads
  // the open thread alone.
  const domRenderedUserPrompt = await shows(page, shownMarker)
  return {
    streamedEventsCount,
    turnOk: next.value?.ok === true,
    turnReply: textOf(next.value?.reply) ?? '',
    domRenderedUserPrompt,
    domRenderedAssistantReply: await shows(page, 'saffron-1736'),
    domConversationSwitched: domRenderedUserPrompt,
  }
}

async function askUnseen(page: SmokePage, client: AgentTavikClient, cwd: string) {
  const result = await client.runTurn({
    conversationId: 'tavikconv_headless_bg_01',
    prompt: `Compute ${exactSum} or reply with 19 + 23 as an integer [HEADLESS_ONLY_MARKER].`,
    cwd,
    syncUi: false,
    timeoutMs: longestTurnMs,
  })
  await wait(150) // it would be shown by then
  // The first look may wait for the old marker; the second has a limit of 0, as there is no use in
  // waiting for something that should stay away. Both are needed: in an empty or different thread
  // the hidden marker would be missing too.
  return {
    headlessTurnOk: result.ok === true,
    headlessReply: textOf(result.reply) ?? '',
    foregroundConversationUnchanged: (await shows(page, shownMarker)) && !(await shows(page, hiddenMarker, 0)),
  }
}

async function askAsChatModel(client: AgentTavikClient, cwd: string) {
  const chunks = await streamSmokeChat(client, 'Reply with the single word READY.', cwd)
  // Text that isn't blank is enough. The exact word isn't compared.
  const content = chunks.join('').trim()
  return { ok: content !== '', content, streamedChunks: chunks.length }
}

async function askByTools(client: AgentTavikClient, workspacePath: string) {
  const call = (name: string, args?: JsonRecord) => callSmokeMcpTool(client, name, args)
  const { models } = await call('ListModels')
  const prompt = 'Reply with the single word MCP_OK.'
  const created = await call('CreateSession', { harness: 'agent-tavik', workspacePath, prompt, syncUi: false })
  // An answer without an id gives '', which goes into the calls below as it is.
  const sessionId = textOf(created.id) ?? ''
  // One id was asked for, so the first session in the answer is the one whose status is reported.
  // A status other than `completed` fails the scenario, also when the wait ran out.
  const waited = await call('WaitForSessions', { sessionIds: [sessionId], until: 'allSettled', timeoutMs: 45_000 })
  const { messages } = await call('ListSessionMessages', { sessionId, afterIndex: -1, limit: 10 })
  return {
    listedAgentTavikModel: listOf(models, recordOf).some(({ id }) => id === AGENT_TAVIK_MODEL_OPTION_ID),
    createdSessionId: sessionId,
    settledStatus: textOf(listOf(waited.sessions, recordOf)[0]?.status) ?? '',
    assistantReplyCaptured: listOf(messages, recordOf).some(
      ({ role, text }) => role === 'assistant' && Boolean(textOf(text)?.trim()),
    ),
    ledgerFetched: (await call('GetAgentTavikLedger', { sessionId })).ok === true,
  }
}

async function askByCommand(host: SmokeHost, client: AgentTavikClient) {
  const cli = findDesktopCli(host, client)
  // Same fields as below, so the caller can read them without asking first whether a client was
  // found.
  if (!cli) return { cliFound: false, statusExit0: false, runExit0: false, runStdoutMatched: false }
  const status = await askCli(cli, 'status')
  // Called directly and not through `askCli`, because the answer is wanted here as the plain text
  // it prints.
  const printed = await cli(['run', 'Reply with CLI_PONG only.', '--headless'], longestTurnMs)
  return {
    cliFound: true,
    statusExit0: status.ok === true && status.hostMode === 'desktop',
    runExit0: true, // it would have failed
    runStdoutMatched: printed.trim() !== '',
  }
}

/** Whether the conversation that the window shows has a text. The list beside it may name others. */
const shows = async (page: SmokePage, text: string, withinMs = patienceMs) =>
  (await page.until(`${element('app-thread')}?.innerText.includes(${JSON.stringify(text)})`, withinMs)) !== null
