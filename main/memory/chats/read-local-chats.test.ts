import { mkdirSync, mkdtempSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest'
import { consultInvokes } from './consult-invokes.ts'
import { readLocalChats } from './read-local-chats.ts'
import { redactChatSecrets } from './redact-chat-secrets.ts'

const home = mkdtempSync(path.join(tmpdir(), 'vantrel-chats-'))
afterAll(() => rmSync(home, { recursive: true }))
beforeEach(() => vi.stubEnv('HOME', home))
afterEach(() => vi.unstubAllEnvs())

/** `minute` is when it was written. */
function write(file: string, content: string | Buffer, minute = 0) {
  const place = path.join(home, file)
  mkdirSync(path.dirname(place), { recursive: true })
  writeFileSync(place, content)
  utimesSync(place, 1_700_000_000 + 60 * minute, 1_700_000_000 + 60 * minute)
}
const lines = (...records: readonly object[]) => records.map((record) => `${JSON.stringify(record)}\n`).join('')

const antigravity = '.gemini/antigravity/brain'
const token = `Bearer ${'a1'.repeat(20)}`
write(
  `${antigravity}/tea-1/.system_generated/logs/transcript.jsonl`,
  lines(
    {
      type: 'USER_INPUT',
      content: '<USER_REQUEST>Brew tea.</USER_REQUEST><ADDITIONAL_METADATA>x</ADDITIONAL_METADATA>',
    },
    { type: 'PLANNER_RESPONSE', content: `See [pot.ts](file:///pot.ts) and ${token}.`, created_at: 1_700_000_000 },
  ),
)
write(`${antigravity}/plan-1/plan.md`, '# Garden plan\n\nPlant trees.\n')
write(`${antigravity}/empty-1/notes.txt`, 'Nothing.')
write('outside/plan.md', '# Secret')
symlinkSync(path.join(home, 'outside'), path.join(home, antigravity, 'link-1'))

const record = (turn: number, kind: number, payload: string | object) => {
  const bytes = Buffer.from(typeof payload === 'string' ? payload : JSON.stringify(payload))
  const head = Buffer.alloc(57)
  head.write('AJR1')
  head.writeBigUInt64LE(BigInt(turn), 12)
  head.writeUInt8(kind, 20)
  head.writeUInt32LE(bytes.length, 21)
  return Buffer.concat([head, bytes, Buffer.alloc(32)])
}
const asked = { contents: [{ role: 'user', parts: [{ text: 'Paint the fence.' }] }] }
const journal = Buffer.concat([
  ...[record(1, 0, { session: 'fence', cwd: '/garden' }), record(1, 1, asked), record(2, 1, asked)],
  ...[record(2, 3, { commands: ['ls'] }), record(3, 3, '{"reply":"Which '), record(3, 3, 'colour?","ask":"Red?"}')],
  record(4, 3, 'cut off').subarray(0, 70),
])
write('.vantrel/coder/sessions/fence.ajr', journal, 3)
write(
  '.vantrel/coder/sessions/lines.ajr',
  lines({ kind: 'prompt', text: 'Water it.' }, { role: 'model', text: 'Done.' }),
)
write('.vantrel/coder/sessions/binary.ajr', Buffer.from('{"role":"user","text":"a"}\n\0'))

const said = (type: string, content: unknown) => ({ type, cwd: '/tea', message: { role: type, content } })
const result = { type: 'tool_result', content: 'ok' }
write(
  '.claude/projects/-tea/s-1.jsonl',
  lines(
    said('user', 'Buy milk.'),
    said('user', [result]),
    said('assistant', [{ type: 'text', text: String.raw`apiKey=abc123 {"apikey": "correct \"horse\", 1", "a": 2}` }]),
  ),
  2,
)
write('.claude/projects/a/b/c/too-deep.jsonl', lines(said('user', 'Hidden.')))

const read = (chatId: string, more = {}) => {
  const answer = readLocalChats({ action: 'read', chatId, ...more })
  return answer.ok && answer.action === 'read' ? answer.chat : answer
}

test('the chats of all programs are listed, the newest first', () => {
  const answer = readLocalChats({ action: 'list', source: 'whatever' })
  const chats = answer.ok && answer.action === 'list' ? answer.chats : []
  const byName = chats.map(({ chatId, source, title }) => `${source} ${chatId}: ${title}`)
  expect(byName.toSorted()).toEqual([
    'antigravity plan-1: Garden plan',
    'antigravity tea-1: Brew tea.',
    'claude s-1: Buy milk.',
    'vantrel fence: Paint the fence.',
    'vantrel lines: Water it.',
  ])
  expect(chats.filter(({ source }) => source !== 'antigravity').map(({ chatId }) => chatId)).toEqual([
    ...['fence', 's-1', 'lines'],
  ])
  expect(readLocalChats({ action: 'list', source: 'claude', limit: '1' })).toMatchObject({ chats: [{ cwd: '/tea' }] })
})

test('a chat is read as it was said, without what must stay secret', () => {
  expect(read('tea-1')).toMatchObject({
    messages: [
      { role: 'user', text: 'Brew tea.' },
      { role: 'assistant', text: 'See `pot.ts` and Bearer [REDACTED_TOKEN]', timestampMs: 1_700_000_000_000 },
    ],
  })
  expect(read('fence.ajr')).toMatchObject({
    chatId: 'fence',
    sessionName: 'fence',
    cwd: '/garden',
    totalMessages: 2,
    truncated: false,
    messages: [{ text: 'Paint the fence.' }, { role: 'assistant', text: 'Which colour?\n\nRed?' }],
  })
  expect(read('s-1', { tail: 1 })).toMatchObject({ totalMessages: 2, returnedMessages: 1, truncated: true })
  expect(read('../outside')).toMatchObject({ code: 'invalid_chat_id' })
  expect([read('link-1'), read('binary')]).toMatchObject([{ code: 'not_found' }, { code: 'not_found' }])
})

test('of a long chat its end is read', () => {
  write('.claude/projects/long/long-1.jsonl', lines(said('user', 'a'.repeat(300)), said('assistant', 'b'.repeat(300))))
  const texts = (maxChars: number) => {
    const chat = read('long-1', { maxChars })
    return 'messages' in chat ? [chat.truncated, ...chat.messages.map(({ text }) => text.length)] : []
  }
  expect([texts(648), texts(647), texts(300)]).toEqual([
    [false, 300, 300],
    [true, 300],
    [true, 276],
  ])
})

test('a text is found in every chat that has it', () => {
  const found = readLocalChats({ action: 'search', query: ' TREES ' })
  expect(found).toMatchObject({
    query: 'TREES',
    hits: [{ chatId: 'plan-1', matchCount: 1, matchSnippet: 'Plant trees.' }],
  })
  expect(readLocalChats({ action: 'search', query: ' ' })).toMatchObject({ error: 'Search query must be non-empty.' })
  expect(readLocalChats(null)).toMatchObject({ code: 'invalid_request' })
})

test('only the computer itself allows others to read, and covers what they name', async () => {
  const consult = (said: object) => consultInvokes.proConsultReadLocal?.({ ...said })
  const request = { action: 'read', chatId: 's-1' }
  const refused = { ok: false, refused: true, refusalCode: 'chats_read_disabled' }
  expect(await consult({ ...request, allowConsultRead: true })).toMatchObject(refused)
  vi.stubEnv('VX_ALLOW_CONSULT_READ', '1')
  expect(await consult({ ...request, allowConsultRead: false })).toMatchObject(refused)
  expect(await consult({ ...request, redactedFields: ['APIKEY'], maxRows: 1 })).toMatchObject({
    redactedFieldCount: 2,
    response: {
      chat: { returnedMessages: 1, messages: [{ text: 'apiKey=[REDACTED] {"apikey": "[REDACTED]", "a": 2}' }] },
    },
  })
  expect(await consult({ action: 'list', maxRows: 2 })).toMatchObject({ response: { chats: [{}, {}] } })
  expect(await consult({ query: 'milk' })).toMatchObject({ response: { action: 'search', hits: [{}] } })
})

test.each([
  ['-----BEGIN RSA PRIVATE KEY-----\nabc\n-----END RSA PRIVATE KEY-----!', '[REDACTED_PRIVATE_KEY]!'],
  ['X-Api-Key: "abcdef123"', 'X-Api-Key: "[REDACTED_HEADER_SECRET]"'],
  ['VX_MY_TOKEN=abcd efg', 'VX_MY_TOKEN=[REDACTED_ENV_SECRET] efg'],
  [`ghp_${'a'.repeat(16)}`, '[REDACTED_GITHUB_TOKEN]'],
  [`sk-proj-${'a'.repeat(16)}`, '[REDACTED_SECRET]'],
  [`eyJ${'a'.repeat(9)}.${'b'.repeat(10)}.${'c'.repeat(10)}`, '[REDACTED_JWT]'],
  ['task-force-of-many-people', 'task-force-of-many-people'],
])('%s', (text, clean) => {
  expect(redactChatSecrets(text)).toBe(clean)
})
