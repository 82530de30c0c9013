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
import { say, startLiveVoicePeer, tone, turnEnds } from '#test/peers/live-voice.ts'
import { writeModelFile } from '#test/peers/model-file.ts'
import { installTranscribePeer, writeTranscribeModel } from '#test/peers/transcribe.ts'
import { installVxDesktop } from '#test/peers/vx-desktop.ts'

/** It is a whole visit to the program, with containers that start a process for each command. */
const longestRunMs = 300_000
const root = path.dirname(import.meta.dirname)

/** Starts the program, which plays through the named scenarios, and gives its exit code and what it says of them. */
async function playThrough(home: string, scenarios: readonly string[], env: NodeJS.ProcessEnv) {
  const program = spawn(
    process.execPath,
    ['--import', path.join(root, 'test/smoke-world.ts'), path.join(root, 'main/program/entry/main.ts')],
    {
      cwd: home,
      stdio: ['ignore', 'pipe', 'inherit'],
      env: {
        ...process.env,
        ...{ HOME: home, XDG_CONFIG_HOME: path.join(home, '.config'), TMPDIR: home },
        ...{ VX_SMOKE_EXIT: '1', ...Object.fromEntries(scenarios.map((name) => [`VX_SMOKE_${name}`, '1'])) },
        ...env,
      },
    },
  )
  const [output, [code]] = await Promise.all([text(program.stdout), once(program, 'exit')])
  return { code, record: JSON.parse(/^VX_SMOKE_RESULT (.*)$/m.exec(output)?.[1] ?? 'null') }
}

async function makeHome(): Promise<string> {
  const home = await mkdtemp(path.join(tmpdir(), 'vantrel-smoke-'))
  onTestFinished(() => rm(home, { recursive: true, maxRetries: 10 })) // the browser ends a moment after the program
  return home
}

test(
  'the program plays through its own features and says that they work',
  async () => {
    const home = await makeHome()
    const sentence = 'Congress began funding the Obscenity Initiative in fiscal 2005'
    const transcriber = path.join(home, 'transcriber')
    installTranscribePeer(transcriber, { text: `${sentence}.` })
    installVxDesktop(home)
    const known = { 'GET /inference/v1/models': {}, 'GET /subq/v1/models': {} }
    const model = await startChatModelPeer({ aside: answerHelpfully, routes: known })
    const voice = await startLiveVoicePeer({ apiKey: 'key', answer: speak })
    onTestFinished(async () => {
      await model.close()
      await voice.close()
    })
    writeTranscribeModel(home)
    await addFiles(home, answerTask('.vantrel/tbench/tasks/fix-git'))

    const scenarios = [
      ...['ISOLATION', 'AGENT_TAVIK', 'FASTPATH', 'SPLIT_ROUTING', 'TBENCH'],
      ...['SUBQ', 'FIREWORKS', 'VOICE', 'VOICE_CODING', 'DICTATION'],
    ]
    const { code, record } = await playThrough(home, scenarios, {
      ...{ VX_NODE_BIN: process.execPath, VX_QUORLIX_TRANSCRIBE_DIR: transcriber },
      ...{ PATH: `${installContainers(home).programs}:${process.env.PATH}`, TBENCH_NO_AUTO_SYNC: '1' },
      VX_QUORLIX_QWEN4_MODEL_PATH: await writeModelFile(home),
      VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, ''),
      ...{ VANTREL_VOICE_ORIGIN: voice.url, GEMINI_API_KEY: 'key', SUBQ_API_KEY: 'key', FIREWORKS_API_KEY: 'key' },
    })
    console.log(JSON.stringify(record, null, 1))
    expect(code).toBe(0)
  },
  longestRunMs,
)

/** Says hello, and starts the chat that it is asked for. */
function speak({
  realtimeInput,
  toolResponse,
}: Parameters<NonNullable<Parameters<typeof startLiveVoicePeer>[0]['answer']>>[0]) {
  const [, prompt] = /the exact prompt: (.*)/.exec(realtimeInput?.text ?? '') ?? []
  if (prompt)
    return [
      {
        toolCall: {
          functionCalls: [{ id: 'call-1', name: 'start_coding_chat', args: { prompt, openOnScreen: true } }],
        },
      },
    ]
  if (toolResponse) return [say('It has begun.'), turnEnds]
  return realtimeInput?.text ? [say('Hello.'), tone(), turnEnds] : []
}
