/*
 * Builds the two transcript entries that a sent prompt adds: the person's words, and an empty
 * assistant entry that is streaming from the start. Messages and counter come back together, and
 * the caller has to store both.
 */
import type { AppModel } from '../model/app-model.ts'
import type { AppMessage } from '../model/transcript.ts'

/** Appends a prompt to the transcript, and the reply that it waits for. */
export function addPrompt(
  { messages, nextSeq }: Pick<AppModel, 'messages' | 'nextSeq'>,
  { text, attachments, fileAttachments }: Pick<AppMessage, 'text' | 'attachments' | 'fileAttachments'>,
  reply: Pick<AppMessage, 'startedAtMs' | 'model' | 'statusPhase' | 'statusDetail' | 'awaitedTurnId'>,
): Pick<AppModel, 'messages' | 'nextSeq'> {
  // Both entries share this one activity array, so it has to be replaced, not pushed to.
  const empty = { activity: [], errorText: '', durationMs: null }
  const prompt: AppMessage = {
    ...empty,
    id: `msg-${nextSeq + 1}`,
    role: 'user',
    text,
    rawText: text,
    ...(attachments?.length && { attachments }),
    ...(fileAttachments?.length && { fileAttachments }),
    startedAtMs: 0,
    streaming: false,
    fadeActive: false,
  }
  const waiting: AppMessage = {
    ...empty,
    id: `msg-${nextSeq + 2}`,
    role: 'assistant',
    text: '',
    rawText: '',
    ...reply,
    streaming: true,
    fadeActive: true,
  }
  // With nextSeq 4 the entries are msg-5 and msg-6, and 6 is returned, so the next prompt begins
  // at msg-7.
  return { messages: [...messages, prompt, waiting], nextSeq: nextSeq + 2 }
}
