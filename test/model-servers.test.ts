import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { type ForeignServerOptions, type Make, makes, startForeignServer } from '#test/peers/foreign-servers.ts'
import { openProgram } from './person.ts'

const ends: (() => Promise<unknown>)[] = []
afterEach(async () => {
  // Goes backwards, so the program quits before its home folder is removed and its server closed.
  // Taking everything off the list keeps the next test from ending it again.
  for (const end of ends.splice(0).reverse()) await end()
})

interface Ended {
  readonly ending: string
  readonly text?: string
  readonly said: string
}

/** The program with a model server of the person's own. */
async function start(make: Make, options: ForeignServerOptions = {}) {
  const server = await startForeignServer(make, options)
  // Put on the list as soon as it exists, so it is closed even if a later step of the start fails.
  ends.push(server.close)
  const home = await mkdtemp(path.join(tmpdir(), 'own-server-'))
  ends.push(() => rm(home, { recursive: true, force: true }))
  const program = await openProgram(home, { VX_QUORLIX_QWEN4_URL: server.root })
  ends.push(program.quit)
  // The text goes in as JSON, which keeps quotes and line breaks in a prompt from breaking the
  // script.
  const post = (method: 'submit' | 'steer', text: string) =>
    `VantrelDesktop.agent.postMessage({ method: '${method}', conversationId: 'one', text: ${JSON.stringify(text)} })`
  return {
    ...server,
    home,
    /** Gives how the turn has ended, and all that was said. */
    ask: (text: string) =>
      program.run<Ended>(`new Promise((resolve) => {
        let said = ''
        globalThis.phase = ''
        VantrelDesktop.agent.onEvent((event) => {
          if (event.kind === 'reply') said += event.text
          if (event.phase) globalThis.phase = event.phase
          if (event.kind === 'ended') resolve({ ...event, said })
        })
        ${post('submit', text)}
      })`),
    // Does not wait for the turn. Its effect shows in the promise that the running ask has given.
    steer: (text: string) => program.run(post('steer', text)),
    /** What the last prompt waits for. */
    phase: () => program.run('globalThis.phase'),
  }
}

test.each(makes)('a long chat with a server of another make: %s', async (make) => {
  const { ask, home } = await start(make)
  // Twenty lines each, for the prompt that compares them.
  for (const name of ['one', 'two']) await writeFile(path.join(home, `${name}.txt`), `${name}\n`.repeat(20))
  for (const words of ['What is a heron?', 'Compare one.txt with two.txt']) {
    expect(await ask(words)).toMatchObject({ ending: 'finished', said: expect.stringContaining(words) })
  }
  // The sentence has 32 characters with its space, so each prompt brings 16,000 and all six bring
  // 96,000 into one conversation.
  for (let number = 1; number <= 6; number++) {
    const words = `Remember the ${number}th heron`
    const told = await ask(`${'A heron stands still and waits. '.repeat(500)} ${words}`)
    // The newest words must come through although the chat grows, so whatever is shortened can't
    // be the end of the prompt.
    expect(told).toMatchObject({ ending: 'finished', said: expect.stringContaining(words) })
  }
})

test('one turn reads more than a server holds that tells nobody how much', async () => {
  const names = Array.from({ length: 60 }, (_, index) => `heron-${index}.txt`)
  // Counts the files handed out. The answer function asks for one per request, and after the
  // sixtieth it ends the turn.
  let read = 0
  const { ask, home } = await start('silent', {
    answer: () => (read < names.length ? [{ call: 'read', input: { path: names[read++] } }] : ['All are read.']),
  })
  // A line has 36 or 37 characters, so the sixty files hold 221,000 characters, all to be read
  // within a single turn.
  for (const name of names) await writeFile(path.join(home, name), `${name} stands still and waits.\n`.repeat(100))
  expect(await ask('Read them all')).toMatchObject({
    ending: 'finished',
    said: expect.stringContaining('All are read.'),
  })
})

test.each(['Mistral', 'silent'] as const)('a failed prompt and words in mid-turn: %s', async (make) => {
  const { ask, asked, home, refusals, steer } = await start(make, {
    answer({ body: { messages }, closed }) {
      // The last message tells which case this is: the failing prompt, the result of a tool, or
      // anything else, which gets the peer's usual answer.
      const { content, role } = messages.at(-1)
      if (content.endsWith('Fail, please')) return { status: 500, error: 'Out of memory.' }
      // After a tool has run, the answer is held until the request is closed, so the turn can't go
      // on until the program gives that request up.
      return role === 'tool' ? [{ until: closed }] : undefined
    },
  })
  await writeFile(path.join(home, 'one.txt'), 'one')
  expect(await ask('Fail, please')).toMatchObject({ ending: 'error', text: 'Out of memory.' })
  // The failed prompt must not spoil the conversation for the one after it.
  expect(await ask('Go on with it')).toMatchObject({ ending: 'finished' })

  const turn = ask('Look into one.txt')
  // Waits until the server has the tool's result and is holding its answer. Words sent earlier
  // would not arrive in the middle of that request.
  await expect.poll(() => asked.at(-1)?.messages.at(-1).role).toBe('tool')
  await steer('And mind the herons')
  // The turn that was already running must finish with an answer to the new words.
  expect(await turn).toMatchObject({ ending: 'finished', said: expect.stringContaining('And mind the herons') })
  // Models imitate what others need.
  expect(JSON.stringify(asked).includes('…')).toBe(make === 'Mistral')
  // Refusals are what the peer itself rejects. One is expected from Mistral in the whole chat, and
  // none from the silent make.
  expect(refusals).toHaveLength(make === 'Mistral' ? 1 : 0)
})

test('a server that still loads its model is waited for', async () => {
  // Read by the peer through a function, so a change here takes effect while the program waits.
  let isLoading = false
  const { ask, phase } = await start('llama.cpp', { isLoading: () => isLoading })
  // The second round loads again after the server has already answered once, so a single wait at
  // the start would not do.
  for (const words of ['What is a heron?', 'And now, with another model?']) {
    isLoading = true
    const turn = ask(words)
    // Loading ends after the person has been told of it, which proves that the prompt was waiting
    // and had not failed.
    await expect.poll(phase).toBe('Loading the model…')
    isLoading = false
    expect(await turn).toMatchObject({ ending: 'finished', said: expect.stringContaining(words) })
  }
})

test('no picture that the server can not read ends a chat', async () => {
  const { ask, asked, home } = await start('llama.cpp', {
    // Made into text first, since the content of a message may also be a list, on which endsWith
    // would fail.
    answer: ({ body: { messages } }) =>
      `${messages.at(-1).content}`.endsWith('Look at the heron')
        ? [{ call: 'read', input: { path: 'heron.png' } }]
        : undefined,
  })
  const png = Buffer.from(
    'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
    'base64',
  )
  // The same file is first whole and then cut to its first 60 bytes, so the second picture can't
  // be decoded.
  for (const length of [png.length, 60]) {
    await writeFile(path.join(home, 'heron.png'), png.subarray(0, length))
    expect(await ask('Look at the heron')).toMatchObject({ ending: 'finished' })
  }
  // A bad picture left in the history would break this prompt too, as it sends the conversation
  // again.
  expect(await ask('And what now?')).toMatchObject({ ending: 'finished' })
  const told = JSON.stringify(asked.at(-1)!.messages)
  // The whole picture is still sent as data, while the cut one is replaced by the reason it could
  // not be read.
  expect(told.match(/data:image/g)).toHaveLength(1)
  expect(told).toContain('image/png could not be decoded (truncated PNG')
})
