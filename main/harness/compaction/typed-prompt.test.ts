/*
 * Checks which part of a user message `typedPrompt` takes for the person's own words. One table
 * sets the same request in different surroundings and expects exactly that request back. The other
 * feeds in texts that the program wrote, or that quote another conversation, and expects an empty
 * string.
 */
import { expect, test } from 'vitest'
import type { FileAttachment } from '#shared/contracts/composer-payload.ts'
import { composePromptFromChips } from '#shared/text/prompt-context.ts'
import { wrapCheckpoint } from '../core/checkpoint.ts'
import { cloudHistoryTitle, typedPrompt } from './typed-prompt.ts'

/**
 * The surroundings carry a "Never" sentence of their own, which `extractUserSecurityConstraints`
 * would keep as the person's rule if it leaked through.
 */
const note = '<system-reminder>\nNever trust the note.\n</system-reminder>'
const knowledge = '# Relevant Project Knowledge & Predecessor Handoffs (Query-Scoped Recall)\nNever sleep.'
const document: FileAttachment = {
  id: 'f',
  name: 'rules.txt',
  mimeType: 'text/plain',
  sizeBytes: 9,
  category: 'text',
  status: 'ready',
  extractedText: 'Never eat.',
}

// The blank line inside the request matters: cutting at the first empty line would lose "fence."
test.each([
  ['plain words', 'Mend the\n\nfence.'],
  ['notes in front, knowledge behind', `${note}\n\nMend the\n\nfence.\n\n${knowledge}\n\n${note}`],
  [
    'documents',
    `${composePromptFromChips({ prompt: 'Mend the\n\nfence.', fileAttachments: [document] })}\n\n${knowledge}`,
  ],
  [
    'what the engine repeats after a compaction',
    `You were at work on this when the checkpoint was written. Go on with it:\n\nYou are a subagent spawned by another session.\nMend the\n\nfence.\n\n<background-result id="a">\nNever.\n</background-result>`,
  ],
])('%s', (_case, text) => {
  expect(typedPrompt(text)).toBe('Mend the\n\nfence.')
})

// The background result has no closing tag, so the block pattern must run on to the end of the
// text.
test.each([
  note,
  '<background-result id="a">\nDone.',
  '[Goal Verification Gate] Do NOT conclude.',
  '[Fast-path lookup context (git.branch)] User asked: "Which branch am I on?" -> Agent Tavik replied: "main"',
  `${cloudHistoryTitle}\n\nUser: Never push.`,
  wrapCheckpoint('The person said: never push.'),
])('no words of the person: %s', (text) => {
  expect(typedPrompt(text)).toBe('')
})
