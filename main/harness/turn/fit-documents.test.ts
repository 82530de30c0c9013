/*
 * Checks how documents in a prompt are shortened to a room in tokens, first on the function alone
 * and then through a local harness whose provider refuses what exceeds its window. Both use a
 * prompt with a document in its text and a context section behind it, which must survive uncut.
 */
import { expect, test } from 'vitest'
import type { ModelMessage } from '#platform/engine/index.ts'
import type { FileAttachment } from '#shared/contracts/composer-payload.ts'
import { attachedFileBlock, composePromptFromChips } from '#shared/text/prompt-context.ts'
import { startLocalHarness } from '../harness.fixture.ts'
import { fitDocuments } from './fit-documents.ts'

const file = (name: string, extractedText: string): FileAttachment => ({
  id: name,
  name,
  mimeType: 'text/plain',
  category: 'text',
  status: 'ready',
  sizeBytes: extractedText.length,
  extractedText,
})

/** The page writes texts into a prompt, the host PDFs. */
const promptWith = (text: FileAttachment, ...pdfs: readonly FileAttachment[]) =>
  composePromptFromChips({
    prompt: `Why?\n\n${attachedFileBlock(text)}\n\n[Context: Roof]\n${'It leaks. '.repeat(9)}`,
    fileAttachments: pdfs,
  })

test('the longest documents give way first, and what fits stays the same object', () => {
  const log = file('a.log', '[1234567] '.repeat(20))
  const prompt = promptWith(log, file('b.pdf', 'It is green. '.repeat(4)), file('c.pdf', 'So be it. '.repeat(50)))
  const picture = { type: 'file', uri: 'data:image/png;base64,aGk=', mime: 'image/png', name: 'a.png' } as const
  const message: ModelMessage = { id: 'msg_1', role: 'user', content: [{ type: 'text', text: prompt }, picture] }
  // At 500 the prompt, over 800 characters long, misses the early return by length, so its
  // documents are measured and found to fit; infinity takes that return.
  for (const room of [500, Number.POSITIVE_INFINITY]) expect(fitDocuments(message, room)).toBe(message)

  const fitted = fitDocuments(message, 114)
  // The log keeps 52 characters and the last document 151, since digits and brackets use up tokens
  // faster than words; the short middle one stays whole.
  const text = prompt
    .replace(log.extractedText!.trim(), `${'[1234567] '.repeat(5)}[1\n[Truncated]`)
    .replace(/(So be it\. ){49}So be it\./, `${'So be it. '.repeat(14)}So be it. S\n[Truncated]`)
  expect(fitted).toEqual({ ...message, content: [{ type: 'text', text }, picture] })
  expect(fitDocuments(fitted, 114)).toBe(fitted)
  // A tighter room cuts documents that already end in the mark, which must not be doubled. Plain
  // string content also takes its own branch.
  expect(fitDocuments({ role: 'user', content: text }, 60)).toMatchObject({
    content: expect.not.stringMatching(/\[Truncated]\n\[Truncated]/),
  })
})

test('a small model answers about a long log, and reads it in the same way in each turn', async () => {
  const window = 8192
  // Each line has 22 digits and signs, so the log alone makes 33,000 tokens by the count below,
  // four times the window.
  const prompt = promptWith(file('a.log', '2026-01-02 10:20 GET /a?b=1 200\n'.repeat(1500)))
  const { ask, events, sent, transcript } = await startLocalHarness({
    provider: 'quorlix',
    window,
    answers: [['It is the roof.'], ['Yes.']],
    // Each digit and sign is a token.
    aside({ body }) {
      const text = JSON.stringify(body.messages)
      const signs = text.match(/[^a-z\s]/gi)!.length
      const others = text.length - signs + JSON.stringify(body.tools).length
      if (signs + others / 4 > window) return { status: 400, error: 'Too many tokens, the limit is 8192.' }
    },
  })
  await ask(prompt)
  await ask('Are you sure?')
  expect(events.filter(({ type }) => type === 'session.execution.succeeded')).toHaveLength(2)
  const [first, second] = sent()
  expect(first!.at(-1).content).toContain('\n[Truncated]\n\n[Context: Roof]')
  // The second request must begin with the very messages of the first, cut log included.
  expect(second!.slice(0, first!.length)).toEqual(first)
  expect((await transcript())[0]).toMatchObject({ text: prompt })
})
