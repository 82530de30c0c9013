/*
 * Turns stored messages into the shape the transcript draws, with one mapper for cloud copies and
 * one for copies kept on this machine. Both go through the same lookup of remembered reply
 * figures, and both yield settled text: `rawText` equals `text` and nothing fades in.
 */
import type { ChatMessage } from '#shared/contracts/chat-session.ts'
import { decodeTurnStats, type TurnStats } from '#shared/contracts/turn-stats.ts'
import { readMessageStats } from '../../base/message-stats.ts'
import type { SyncedChatMessage } from '../../cloud/sync/cloud-sync.ts'
import { type AppMessage, cutOffOf } from './transcript.ts'

/** Messages from the cloud as the transcript shows them, with the figures that this browser remembers of replies. */
export function toAppMessages(messages: readonly SyncedChatMessage[], conversationId = ''): readonly AppMessage[] {
  // Cloud messages carry no duration here, so it is null. Optional keys are spread in only when
  // they have a value, so an absent one stays absent.
  return messages.map(({ id, role, text, attachments = [], activity, errorText, createdMs, stopped, streaming }) => ({
    id,
    role,
    text,
    rawText: text,
    ...(attachments.length > 0 && { attachments }),
    activity,
    errorText,
    startedAtMs: createdMs,
    durationMs: null,
    ...(role === 'assistant' && rememberedStats(conversationId, text)),
    ...(stopped && { stopped }),
    streaming: streaming === true,
    fadeActive: false,
  }))
}

/** The same for conversations that this machine keeps. They also tell how long a reply took and who gave it. */
export function localToAppMessages(messages: readonly ChatMessage[], conversationId: string): readonly AppMessage[] {
  // Order matters: stats and model of the record come after the remembered ones and replace them.
  // A missing start becomes 0, a missing duration null.
  return messages.map(({ id, role, text, model, ending, ...message }) => ({
    id,
    role,
    text,
    rawText: text,
    ...(message.attachments?.length && { attachments: message.attachments }),
    ...(message.fileAttachments?.length && { fileAttachments: message.fileAttachments }),
    activity: message.activity ?? [],
    errorText: message.errorText ?? '',
    startedAtMs: message.startedAtMs ?? 0,
    durationMs: message.durationMs ?? null,
    ...(role === 'assistant' && rememberedStats(conversationId, text)),
    ...(message.stats && { stats: decodeTurnStats({ model, ...message.stats }) ?? undefined }),
    ...(model && { model }),
    ...((ending === 'interrupted' || ending === 'stopped') && { stopped: true }),
    ...(cutOffOf(ending) && { cutOff: cutOffOf(ending) }),
    streaming: message.streaming,
    fadeActive: false,
  }))
}

/**
 * The key is the conversation and the reply's text, so two replies with the same words share one
 * lookup.
 */
function rememberedStats(conversationId: string, text: string): { stats?: TurnStats; model?: string } {
  const stats = readMessageStats(conversationId, text)
  return stats ? { stats, ...(stats.model && { model: stats.model }) } : {}
}
