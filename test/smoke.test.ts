import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test } from 'vitest'
import { addFiles, answerTask } from '#main/bench/tbench/tbench.fixture.ts'
import { type Answer, type ChatRequest, startChatModelPeer } from '#test/peers/chat-model.ts'
import { installContainers } from '#test/peers/containers.ts'
import { writeModelFile } from '#test/peers/model-file.ts'

/** It is a whole visit to the program, with containers that start a process for each command. */
const longestRunMs = 240_000
const script = path.join(path.dirname(import.meta.dirname), 'main/program/entry/main.ts')

test(
  'the program plays through its own features and says that they work',
  async () => {
    const home = await mkdtemp(path.join(tmpdir(), 'vantrel-smoke-'))
    const model = await startChatModelPeer({ aside: lookUp })
    onTestFinished(async () => {
      await model.close()
      await rm(home, { recursive: true, maxRetries: 10 }) // the browser ends a moment after the program
    })
    await addFiles(home, answerTask('.vantrel/tbench/tasks/fix-git'))
    const program = spawn(process.execPath, [script], {
      stdio: ['ignore', 'pipe', 'inherit'],
      env: {
        ...process.env,
        ...{ HOME: home, XDG_CONFIG_HOME: path.join(home, '.config') },
        ...{ VX_SMOKE_EXIT: '1', VX_SMOKE_ISOLATION: '1', VX_SMOKE_AGENT_TAVIK: '1', VX_SMOKE_TBENCH: '1' },
        ...{ PATH: `${installContainers(home).programs}:${process.env.PATH}`, TBENCH_NO_AUTO_SYNC: '1' },
        VX_QUORLIX_QWEN4_MODEL_PATH: await writeModelFile(home),
        VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, ''),
      },
    })
    const [output, [code]] = await Promise.all([text(program.stdout), once(program, 'exit')])
    const record = JSON.parse(/^VX_SMOKE_RESULT (.*)$/m.exec(output)?.[1] ?? 'null')
    expect(record?.ok, JSON.stringify(record, null, 2)).toBe(true)
    expect(code).toBe(0)
  },
  longestRunMs,
)

/** Solves the practice task, or reads the file that a prompt names and says the value that it asks for. */
function lookUp({ body: { messages } }: ChatRequest): Answer {
  const asked = JSON.stringify(messages.findLast(({ role }) => role === 'user')?.content)
  const { content, role } = messages.at(-1)
  const hasActed = role === 'tool'
  if (asked.includes('answer.txt')) {
    return hasActed ? ['Done.'] : [{ call: 'shell', input: { command: 'echo done > answer.txt' } }]
  }
  const [, file, name] = /Read (\S+) and reply with the exact value of (\w+)/.exec(asked) ?? []
  if (!file) return ['READY']
  if (!hasActed) return [{ call: 'read', input: { path: file } }]
  return [new RegExp(`${name}=([\\w-]+)`).exec(JSON.stringify(content))?.[1] ?? 'It is not there.']
}
