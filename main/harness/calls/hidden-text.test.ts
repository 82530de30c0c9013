import { readFile, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { Effect } from 'effect'
import { expect, test } from 'vitest'
import type { Answer, ChatRequest } from '#test/peers/chat-model.ts'
import type { InferenceRoute } from '../../exec/routing/route.ts'
import { secretsAtWork } from '../../inference/tavik/hides-secrets.ts'
import { TavikLocalProvider } from '../../inference/tavik/tavik-provider.ts'
import { startTestHarness } from '../harness.fixture.ts'

const call = (name: string, input: object) => [{ call: name, input }]
const edit = (oldString: string, newString: string) => call('edit', { path: '.env', oldString, newString })
const write = (content: string) => call('write', { path: '.env', content })

test('a model on another computer changes a page and settings, and no key leaves or gets lost', async () => {
  const files = {
    'page.ts': 'const token = await sign(user)\nsetCookie(token)\nshow(1)\n',
    '.env': 'API_KEY=sk-live-abcdef123456\nPORT=1\nDB_PASSWORD=hunter2\n',
  }
  const heard: string[] = []
  const names = Object.keys(files)
  const answers = names.flatMap((name) => [
    () => call('read', { path: name }),
    ({ body }: ChatRequest) => {
      const lines = [...body.messages.at(-1).content.matchAll(/^\d+\| (.*\n?)/gm)].map(([, line]) => line)
      return call('write', { path: name, content: `${lines.join('').replace('1', '2')}\n` })
    },
  ])
  const { ask, engine, folder, harness, model, sessionID } = await startTestHarness({
    aside(request) {
      heard.push(JSON.stringify(request.body))
      return answers.shift()?.(request) ?? ['Done.']
    },
  })
  const route = {
    kind: 'remote_tailnet',
    baseUrl: model.url,
    secretEgressPolicy: 'scrub_secrets',
    contextLimit: 32_768,
  }
  const provider = TavikLocalProvider({ resolveInferenceRoute: async () => route as InferenceRoute })
  await Effect.runPromise(Effect.scoped(provider.effect(harness.engine)))
  const tavik = { providerID: 'agent-tavik', id: 'agent-tavik' }
  await Effect.runPromise(engine.sessions.switchModel({ sessionID, model: tavik }))
  for (const [name, text] of Object.entries(files)) await writeFile(path.join(folder, name), text)
  await ask('Make it two.')
  for (const [name, text] of Object.entries(files)) {
    expect(await readFile(path.join(folder, name), 'utf8')).toBe(text.replace(/(?<=[(=])1/, '2'))
  }
  expect(heard.join()).toContain('API_KEY=[REDACTED]')
  expect(heard.join()).not.toMatch(/abcdef|hunter/)
})

const part = (name: string, password: string) => `[${name}]\nuser=${name}\npassword=${password}\nport=1\n`
const secrets = part('a', 'one') + part('b', 'two')
const hidden = part('a', '[REDACTED]') + part('b', '[REDACTED]')
const key = '-----BEGIN PRIVATE KEY-----\nMIIE\n-----END PRIVATE KEY-----\n'

test.each<[string, string, Answer, string | undefined]>([
  ['changes other lines', secrets, write(hidden.replace('[b]', '[c]')), secrets.replace('[b]', '[c]')],
  ['leaves one of two out that look alike', secrets, write(part('a', '[REDACTED]')), undefined],
  ['gives them another order', secrets, write(part('b', '[REDACTED]') + part('a', '[REDACTED]')), undefined],
  ['changes their lines', secrets, write(hidden.replaceAll('password', 'word')), undefined],
  [
    'edits a part of the lines around one',
    secrets,
    edit('b\npassword=[REDACTED]\nport=1', 'c\npassword=[REDACTED]\nport=2'),
    part('a', 'one') + part('b', 'two').replace('=b', '=c').replace('=1', '=2'),
  ],
  ['edits what stands there twice', secrets, edit('password=[REDACTED]', 'x=1\npassword=[REDACTED]'), undefined],
  ['brings one to another place', secrets, edit('user=a', 'user=a\npassword=[REDACTED]'), undefined],
  ['deletes one', secrets, edit('b\npassword=[REDACTED]', 'b\npassword='), secrets.replace('two', '')],
  ['gives a private key back', key, write('[REDACTED_PEM_KEY]\n'), undefined],
  [
    'has the text itself in the file',
    "const mark = '[REDACTED]'\n1",
    edit("'[REDACTED]'\n1", "'[REDACTED]'\n2"),
    "const mark = '[REDACTED]'\n2",
  ],
  ['writes one by a command', secrets, call('shell', { command: "echo 'password=[REDACTED]' > .env" }), undefined],
])('a model with marks %s', async (_, text, answer, after) => {
  const { ask, folder, results, sessionID } = await startTestHarness({ answers: [answer, ['Done.']] })
  secretsAtWork.of(sessionID).areHidden = true
  const file = path.join(folder, '.env')
  await writeFile(file, text)
  await ask('Go on.')
  expect(await readFile(file, 'utf8')).toBe(after ?? text)
  expect(await results()).toEqual([
    expect.stringMatching(after === undefined ? /^Your text has a mark/ : /^(Wrote|Applied)/),
  ])
})
