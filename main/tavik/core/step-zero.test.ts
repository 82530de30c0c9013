/*
 * Tests the briefing that goes before a person's first message: which files it holds, how much of
 * each, and how it is put into the message. Most tests write a small folder, name files in a
 * prompt and compare the resulting text. One also starts a local HTTP server that plays the
 * judging model. The last two check path extraction and injection on plain values.
 */
import { execFileSync } from 'node:child_process'
import { mkdir, mkdtemp, realpath, rm, symlink, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { buildStepZeroBriefing } from './briefing/build-briefing.ts'
import { extractPromptPaths } from './briefing/prompt-targets.ts'
import { seedCompactionImmuneConstraints } from './constraints.ts'
import { injectStepZeroBriefing, runStepZeroJudgment } from './step-zero.ts'

async function makeFolder(files: Readonly<Record<string, string>>): Promise<string> {
  // The temporary folder may itself lie behind a link, as on macOS. The real path is needed
  // because absolute paths are compared later.
  const folder = await realpath(await mkdtemp(path.join(tmpdir(), 'vantrel-briefing-')))
  onTestFinished(() => rm(folder, { recursive: true }))
  for (const [name, text] of Object.entries(files)) {
    await mkdir(path.dirname(path.join(folder, name)), { recursive: true })
    await writeFile(path.join(folder, name), text)
  }
  return folder
}

/**
 * By default there is neither a checkpoint nor an endpoint, so the built-in rules decide alone.
 * Options come last and can override this.
 */
const brief = async (rootCwd: string, prompt: string, options = {}) =>
  (await runStepZeroJudgment({ rootCwd, prompt, checkpointDir: '/nowhere', unifiedOrVramGb: 32, ...options })).briefing

const lines = (count: number, text = 'let x') => Array.from({ length: count }, () => text).join('\n')

test('a briefing holds short files whole, of long ones what they declare, and nothing from outside', async () => {
  // The app file lies deeper than the prompt says, the long one declares something only after 80
  // lines, and big.js is a single line of 6000 characters without declarations.
  const folder = await makeFolder({
    'package.json': '{}',
    'pom.xml': '',
    'AGENTS.md': '- Keep it small.',
    'src/deep/app.ts': 'export const a = 1',
    'src/long.ts': `${lines(80)}\nexport async function paintFence() {}\n  class Brush {}`,
    'big.js': 'x'.repeat(6000),
    'node_modules/hidden.ts': 'no',
    'logo.png': 'PNG\0\0',
  })
  // The link lies inside the folder but leads out of it, so its target must not show up.
  await symlink('/etc/hostname', path.join(folder, 'link.txt'))
  const prompt = 'paint the brush in app.ts, src/long.ts. Not hidden.ts, link.txt, logo.png, ../x.ts or `big.js`'
  const { files, text } = await brief(folder, prompt)
  // Only the file given in full is listed; those shown as an outline or one line are not.
  expect(files).toMatchObject([{ absPath: path.join(folder, 'src/deep/app.ts') }])
  // The first two blocks are skipped. The comparison is exact, so it also proves that hidden.ts,
  // link.txt, logo.png and ../x.ts left no block behind.
  expect(text.split('\n\n').slice(2)).toEqual([
    '[TOOLCHAIN · manifests · one_line]\nDetected workspace manifests: package.json, pom.xml',
    '[INVARIANT_DOC · INVARIANTS · full]\n- Keep it small.',
    '[TARGET_FILE · src/deep/app.ts · full]\nFile src/deep/app.ts (1 lines, exact content):\nexport const a = 1',
    `[TARGET_FILE · src/long.ts · excerpt]
File src/long.ts (82 lines) symbol outline:
L81: export async function paintFence() {}
L82: class Brush {}`,
    '[TARGET_FILE · big.js · one_line]\nFile big.js (1 lines) symbol outline:',
    '</step_zero_briefing>',
  ])
  // With nothing to tell there is no empty frame either.
  expect((await brief(await makeFolder({}), 'Hello')).text).toBe('')
  expect(text).toContain('edit it directly')
  expect((await brief(folder, prompt, { canEdit: false })).text).not.toContain('edit it directly')
})

test('the rules of a folder are told whole, or the agent hears where to read on', async () => {
  // Joined by single line breaks, the 60 rules take 590 bytes: they fit by default but not into
  // 500.
  const rules = Array.from({ length: 60 }, (_, line) => `- Rule ${line + 1}`)
  const folder = await makeFolder({ 'AGENTS.md': rules.join('\n') })
  const told = async (options = {}) => (await brief(folder, 'Hello', options)).text
  expect(await told()).toMatch(/full\]\n- Rule 1\n.*- Rule 60\n/s)
  expect(await told({ maxBytes: 500 })).toMatch(/\nThis is the beginning of AGENTS.md. Read the rest .*- Rule 18\n\n/s)
  // With 100 line breaks between rules the same text grows to 6431 bytes, so the default limit
  // cuts it as well.
  await writeFile(path.join(folder, 'AGENTS.md'), rules.join('\n'.repeat(100)))
  expect(await told()).toMatch(/full\]\nThis is the beginning of AGENTS.md. Read the rest .*- Rule 4\d\n/s)
})

test('rules behind a link out of the folder aren’t read, and a pipe in their place holds nobody up', async () => {
  const folder = await makeFolder({})
  await symlink('/etc/passwd', path.join(folder, 'AGENTS.md'))
  // Opening a pipe that nobody writes to would normally wait without end, so a plain read here
  // would hang the test.
  execFileSync('mkfifo', [path.join(folder, 'INVARIANTS.md')])
  expect((await brief(folder, 'Hello')).text).toBe('')
  expect(await seedCompactionImmuneConstraints(folder, [])).toEqual([])
})

test('with little room less is told, and what was shortened doesn’t count as read', async () => {
  // Each file has 70 lines and 1469 bytes. All eight together take 11,752, which is more than the
  // 8000 allowed below.
  const names = Array.from({ length: 8 }, (_, index) => `part-${index}.ts`)
  const folder = await makeFolder(Object.fromEntries(names.map((name) => [name, lines(70, 'const painted = true')])))
  const whole = await brief(folder, names.join(' '))
  expect(whole.files).toHaveLength(8)
  const small = await brief(folder, names.join(' '), { maxBytes: 8000 })
  expect(small.text.length).toBeLessThanOrEqual(8000)
  // The files still whole are the first ones named, in the same order, so shortening starts from
  // the end.
  expect(small.files).toEqual(whole.files.slice(0, small.files.length))
  expect(small.text).toContain('[TARGET_FILE · part-7.ts · excerpt]')
  // 50 bytes are too few for anything useful, and then nothing is told at all.
  expect((await brief(folder, names.join(' '), { maxBytes: 50 })).text).toBe('')
})

test('a small model beside may decide instead, where there is memory for it', async () => {
  const folder = await makeFolder({
    'a.ts': 'const a = 1',
    'model/tokenizer.json': JSON.stringify({ model: { vocab: { Ġpaint: 500, '▁Fence': 501 } } }),
    'model/tokenizer_config.json': '{"chat_template": "x"}',
    'model/model.gguf': 'weights',
  })
  // Answers every request alike. The one_line for a.ts differs from what the rules would choose,
  // which shows whose decision counted. The 7 isn't a level and must do no harm.
  const server = createServer((_, response) => response.end('{"scores": {"a.ts": "one_line", "b": 7}}'))
  // Port 0 lets the system pick a free one, which is read back from the address.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void server.close())
  const address = server.address()
  const judgmentEndpointUrl = `http://127.0.0.1:${typeof address === 'object' && address ? address.port : 0}`
  const request = { rootCwd: folder, prompt: 'a.ts', checkpointDir: path.join(folder, 'model'), judgmentEndpointUrl }
  // It has 45 ms to answer: on a busy computer not every time is enough.
  const judged = await vi.waitFor(async () => {
    const answer = await runStepZeroJudgment({ ...request, unifiedOrVramGb: 17 })
    expect(answer.usedLiveSidecarEndpoint).toBe(true)
    return answer
  }, 5000)
  expect(judged).toMatchObject({ usedBrevletCheckpointVocab: true, checkpointAdmitStatus: 'ok' })
  expect(judged.briefing.text).toContain('[TARGET_FILE · a.ts · one_line]')
  // With 16 instead of 17 GB neither the endpoint nor the vocabulary is used, although both are
  // there, and a.ts comes in full again.
  const alone = await runStepZeroJudgment({ ...request, unifiedOrVramGb: 16 })
  expect(alone).toMatchObject({ usedLiveSidecarEndpoint: false, usedBrevletCheckpointVocab: false })
  expect(alone.briefing.text).toContain('[TARGET_FILE · a.ts · full]')
})

test('without another judge, files come whole while they are short', async () => {
  const folder = await makeFolder({ 'a.ts': 'x'.repeat(2000), 'b.ts': 'x'.repeat(3000) })
  // Calls the builder directly, without the judgement step. The limit for a whole file lies
  // between 2000 and 3000 characters.
  const { text } = await buildStepZeroBriefing(folder, 'a.ts b.ts')
  expect(text.match(/TARGET_FILE · [ab].*(?=\])/g)).toEqual([
    'TARGET_FILE · a.ts · full',
    'TARGET_FILE · b.ts · excerpt',
  ])
})

test('paths are found as people write them', () => {
  // Paths come in the order of their first mention and once each. The web address gives none,
  // while e.g passes for a path because only the form is looked at.
  expect(
    extractPromptPaths('See `src/a.ts`, (b.test.js), "c.md". Again src/a.ts; https://a.test/x.html e.g. /w/d.py!'),
  ).toEqual(['src/a.ts', 'b.test.js', 'c.md', 'e.g', '/w/d.py'])
  // An accent written as a separate character must neither split the name nor be changed, or the
  // name might no longer match the one on disk.
  expect(extractPromptPaths('Übersicht.md'.normalize('NFD'))).toEqual(['Übersicht.md'.normalize('NFD')])
  // Japanese is written without spaces, so the path has to be found between letters that aren't
  // part of it.
  expect(extractPromptPaths('In Übersicht.md: 設定はsrc/sum.jsを見て')).toEqual(['Übersicht.md', 'src/sum.js'])
  // A pattern that backtracks over a word of a million letters would take far too long here.
  expect(extractPromptPaths(`Put ${'a'.repeat(1_000_000)} into a.ts`)).toEqual(['a.ts'])
})

test('the briefing stands once, before what the person says', () => {
  const briefing = '<step_zero_briefing>\n\n</step_zero_briefing>'
  const briefed = injectStepZeroBriefing({ role: 'user', content: 'Hi' }, briefing)
  expect(briefed).toEqual({ role: 'user', content: `${briefing}\n\nHi` })
  // A message that already has the briefing comes back as the very same object, so injecting twice
  // is harmless.
  expect(injectStepZeroBriefing(briefed, briefing)).toBe(briefed)
  // Content given as a list gets a text part of its own in front, and the parts that were there
  // stay as they are.
  const parts = injectStepZeroBriefing({ role: 'user', content: [{ type: 'text', text: 'Hi' }] }, briefing)
  expect(parts.content).toEqual([
    { type: 'text', text: `${briefing}\n\n` },
    { type: 'text', text: 'Hi' },
  ])
})
