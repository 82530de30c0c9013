/*
 * Starts the built program as a separate process in a fresh home, has it play through scenarios
 * that are chosen by variables, and judges it by its exit code and the JSON record that it prints.
 * The peers are set up before the start, because their addresses and paths are handed over in the
 * environment. The first test expects one known failure and therefore exit code 1; the second
 * expects full success.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test } from 'vitest'
import { addFiles, answerTask } from '#main/bench/tbench/tbench.fixture.ts'
import { startChatModelPeer } from '#test/peers/chat-model.ts'
import { installContainers } from '#test/peers/containers.ts'
import { answerHelpfully } from '#test/peers/helpful-model.ts'
import { type ClientMessage, say, startLiveVoicePeer, tone, turnEnds } from '#test/peers/live-voice.ts'
import { writeAttentionAdapter, writeModelFile } from '#test/peers/model-file.ts'
import { installTranscribePeer, writeTranscribeModel } from '#test/peers/transcribe.ts'
import { holdUsualPort } from '#test/peers/usual-port.ts'
import { installVxDesktop } from '#test/peers/vx-desktop.ts'
import { builtProgram } from './program.ts'

/** It is a whole visit to the program, with containers that start a process for each command. */
const longestRunMs = 300_000
const root = path.dirname(import.meta.dirname)

/** Starts the program, which plays through the named scenarios, and gives its exit code and what it says of them. */
async function playThrough(home: string, scenarios: readonly string[], env: NodeJS.ProcessEnv) {
  // The import makes smoke-world.ts run inside the new process before the program does. In the
  // environment the caller's variables come last, so they win over the inherited ones and over
  // those set here.
  const program = spawn(process.execPath, ['--import', path.join(root, 'test/smoke-world.ts'), builtProgram], {
    cwd: home,
    stdio: ['ignore', 'pipe', 'inherit'],
    env: {
      ...process.env,
      HOME: home,
      XDG_CONFIG_HOME: path.join(home, '.config'),
      TMPDIR: home,
      VX_SMOKE_EXIT: '1',
      ...Object.fromEntries(scenarios.map((name) => [`VX_SMOKE_${name}`, '1'])),
      ...env,
    },
  })
  // Both waits begin together. Reading the output only after the exit could block a program that
  // fills the pipe, and waiting for the exit only after the output could miss the event.
  const [output, [code]] = await Promise.all([text(program.stdout), once(program, 'exit')])
  // Looks for a line such as 'VX_SMOKE_RESULT {"ok":true}' anywhere in the output. Without one the
  // record is null, which the callers have to expect.
  return { code, record: JSON.parse(/^VX_SMOKE_RESULT (.*)$/m.exec(output)?.[1] ?? 'null') }
}

async function makeHome(): Promise<string> {
  const home = await mkdtemp(path.join(tmpdir(), 'vantrel-smoke-'))
  onTestFinished(() => rm(home, { recursive: true, maxRetries: 10 })) // the browser ends a moment after the program
  return home
}

test(
  'the program plays through its own features and says which of them work',
  async () => {
    const home = await makeHome()
    const sentence = 'Congress began funding the Obscenity Initiative in fiscal 2005'
    const transcriber = path.join(home, 'transcriber')
    installTranscribePeer(transcriber, { text: `${sentence}.` })
    installVxDesktop(home)
    // smoke-world.ts leads two outside origins to this peer, one of them below /subq, so their
    // lists of models are asked for at two different paths.
    const known = { 'GET /inference/v1/models': {}, 'GET /subq/v1/models': {} }
    const model = await startChatModelPeer({ aside: answerHelpfully, routes: known })
    const voice = await startLiveVoicePeer({ apiKey: 'key', answer: speak })
    // vitest runs these hooks in reverse order, so the peers are closed before the home is
    // removed.
    onTestFinished(async () => {
      await model.close()
      await voice.close()
    })
    writeTranscribeModel(home)
    await addFiles(home, answerTask('.vantrel/tbench/tasks/fix-git'))

    // Each name becomes a variable in playThrough: 'VOICE' sets VX_SMOKE_VOICE to 1.
    const scenarios = [
      ...['ISOLATION', 'AGENT_TAVIK', 'FASTPATH', 'SPLIT_ROUTING', 'TBENCH'],
      ...['SUBQ', 'FIREWORKS', 'VOICE', 'VOICE_CODING', 'DICTATION'],
    ]
    const { code, record } = await playThrough(home, scenarios, {
      VX_NODE_BIN: process.execPath,
      VX_QUORLIX_TRANSCRIBE_DIR: transcriber,
      PATH: `${installContainers(home).programs}:${process.env.PATH}`,
      TBENCH_NO_AUTO_SYNC: '1',
      VX_QUORLIX_QWEN4_MODEL_PATH: await writeModelFile(home),
      VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, ''),
      VANTREL_VOICE_ORIGIN: voice.url,
      GEMINI_API_KEY: 'key',
      SUBQ_API_KEY: 'key',
      FIREWORKS_API_KEY: 'key',
    })
    // The fallback keeps a missing record from throwing here, so that the next check can fail with
    // a readable message.
    const { agentTavikSplitRoutingE2E: splitRouting, fireworksE2E, subqE2E, voiceE2E } = record ?? {}
    // Is passed along as the message of the check, as the child's record is the best hint at what
    // went wrong.
    const all = JSON.stringify(record, null, 2)
    // In the page nobody can choose a computer for the model yet, and the program says so.
    expect([splitRouting?.failed, record?.failed], all).toEqual([['pageControls'], ['agentTavikSplitRoutingE2E']])
    expect(code).toBe(1)
    // These depend on services elsewhere, so the program only reports them.
    expect(subqE2E.replyText).toBe('DESKTOP-SUBQ-VERIFIED')
    expect(fireworksE2E.replyText).toBe('FIREWORKS_DESKTOP_OK')
    expect(voiceE2E).toMatchObject({
      replyText: 'Hello.',
      ttfaText: expect.stringMatching(/ s$/),
      codingFlow: { assistantMsgText: 'VOICE_E2E_OK', bareErrorText: null },
    })
  },
  longestRunMs,
)

/** Says hello, and starts the chat that it is asked for, and opens it. */
function speak({ realtimeInput, toolResponse }: ClientMessage): readonly object[] {
  // The id comes back with the tool's response, and it is how speak knows which step has been
  // done; it keeps no state of its own.
  const call = (id: string, name: string, args: object) => [{ toolCall: { functionCalls: [{ id, name, args }] } }]
  // From '… the exact prompt: Say hi. Then call open_view …' it takes 'Say hi.'. Any other text
  // gives no prompt.
  const [, prompt] = /the exact prompt: (.*) Then call open_view/.exec(realtimeInput?.text ?? '') ?? []
  if (prompt) return call('call-1', 'start_coding_chat', { prompt, openOnScreen: false })
  // Searches the response as text, so it doesn't matter how deep the id of the new conversation
  // lies in it.
  const [, begun] = /"conversationId":"([^"]+)"/.exec(JSON.stringify(toolResponse ?? {})) ?? []
  // The chat has been started, so the next step is to open it under the id that was just reported.
  if (toolResponse?.functionResponses[0]?.id === 'call-1') {
    return call('call-2', 'open_view', { view: 'conversation', target: begun })
  }
  if (toolResponse) return [say('It has begun.'), turnEnds]
  // A message without text, such as one that only carries sound, gets an empty list and so no
  // answer.
  return realtimeInput?.text ? [say('Hello.'), tone(), turnEnds] : []
}

test(
  'it shares its model with others, and answers with an adapter that has come from them',
  async () => {
    const home = await makeHome()
    // The port is taken before the program starts and released when the test is over.
    const usualPort = await holdUsualPort()
    onTestFinished(() => usualPort.close())
    await writeModelFile(path.join(home, '.vantrel/models/qwen4-35b-a3b'))
    const { code, record } = await playThrough(home, ['SWARM_UI', 'SURGICAL_LORA'], {
      VX_SMOKE_SURGICAL_LORA_SOURCE_PATH: await writeAttentionAdapter(home),
      VANTREL_SWARM_BIN: path.join(root, 'platform/swarm/testing/vantrel-swarm-alone'),
      VANTREL_SWARM_DISABLE: '',
    })
    // Checked ahead of the exit code, since a failure here prints the whole record, while the code
    // alone would say little.
    expect(record?.ok, JSON.stringify(record, null, 2)).toBe(true)
    expect(code).toBe(0)
  },
  longestRunMs,
)
