/*
 * Sends prompts, slash commands and interrupts to the host, and has the cloud keep the messages
 * and replies. A submitted prompt is shaped by agentPrompt, posted, and answered with a SubmitAck
 * that says whether the host took it. Saving goes through CloudSync, with CloudWriter deciding
 * which window stores a turn that the host began. The remaining commands are timers and a handover
 * of files to the composer.
 */
import { Effect, Layer } from 'effect'
import type { AgentPrompt } from '#shared/ipc/events.ts'
import { FILE_ANALYSIS_PROMPT, imageAnalysisPrompt } from '#shared/text/attachment-prompts.ts'
import { normalizeImageAttachments } from '../../base/images.ts'
import { CloudSync } from '../../cloud/sync/cloud-sync.ts'
import { postDesktopMessage, postForAck } from '../../host-bridge/channel.ts'
import { handFilesToComposer } from '../../session/composer-bridge.ts'
import {
  InterruptAppTurn,
  NotePartlyHere,
  ProcessAppImages,
  RunTBenchSlash,
  SaveAppAssistantTurn,
  SaveAppUserMessage,
  SaveLeftTurn,
  ScheduleAppFadeSettle,
  ScheduleAppStreamFlush,
  SubmitAppPrompt,
} from '../model/commands/turns.ts'
import { AppMsg } from '../model/messages.ts'
import { CloudWriter } from './cloud-writer.ts'
import { lastSaidHere, takeUpWrites } from './conversations.ts'
import { notePartlyHere } from './partly-here.ts'

const FADE_MS = 650
/** By them a reply is known again. */
const END_CHARS = 40

/** Prompts, the turns that they begin, and their copies in the cloud. */
export const turnCommands = Layer.mergeAll(
  SubmitAppPrompt.layer(({ conversationId, ...prompt }) => {
    // The id is trimmed by named both here and in the acknowledgement, so the two agree.
    const message = { ...agentPrompt(prompt), ...named(conversationId) }
    // With neither text nor usable attachments nothing is posted, and the prompt settles as not
    // accepted.
    const isTaken = message.text ? Effect.promise(() => postForAck('bare', message)) : Effect.succeed(false)
    return Effect.map(isTaken, (accepted) => AppMsg.SubmitAck({ accepted, ...named(conversationId) }))
  }),
  RunTBenchSlash.layer(({ conversationId, commandText, isBehind }) => {
    const behind = isBehind && { isBehind }
    const message = { method: 'tbenchCommand', commandText, ...behind, ...named(conversationId) } as const
    return Effect.map(
      Effect.promise(() => postForAck('tbench', message)),
      (accepted) => AppMsg.SubmitAck({ accepted, ...named(conversationId) }),
    )
  }),
  InterruptAppTurn.layer(({ conversationId }) =>
    Effect.sync(() => void postDesktopMessage({ method: 'interrupt', ...named(conversationId) })),
  ),

  SaveAppUserMessage.layer(({ startedByHost, ...message }) =>
    Effect.gen(function* () {
      const [cloud, writer] = [yield* CloudSync, yield* CloudWriter]
      // Other windows may hear of a turn that the host began. Without this check each of them
      // would store it; a turn begun otherwise is saved without asking.
      if (startedByHost && !writer.isThisWindow()) return
      yield* Effect.promise(() => cloud.saveUserMessage(message))
    }),
  ),
  NotePartlyHere.layer(({ conversationId, accountId }) => Effect.sync(() => notePartlyHere(conversationId, accountId))),
  SaveAppAssistantTurn.layer(({ startedByHost, isPartial, ...turn }) =>
    Effect.gen(function* () {
      const [cloud, writer] = [yield* CloudSync, yield* CloudWriter]
      if (startedByHost && !writer.isThisWindow()) return
      // Trailing blanks are cut on both sides before comparing, or a final line break alone would
      // make the same reply look different.
      const end = turn.text.trimEnd().slice(-END_CHARS)
      // Handed over only for a partial turn. It gives the last reply known here if that ends as
      // this turn does, and null otherwise, so another turn's text isn't stored under this one.
      const readWhole = async () => {
        const { reply } = await lastSaidHere(turn.conversationId)
        // The agent may have answered the next prompt already.
        return reply?.text.trimEnd().endsWith(end) ? reply : null
      }
      yield* Effect.promise(() => cloud.saveAssistantTurn(turn, isPartial ? readWhole : undefined))
    }),
  ),
  SaveLeftTurn.layer(({ accountId, conversationId }) => takeUpWrites(accountId, conversationId)),

  // The composer reads them and says itself what is wrong with them.
  ProcessAppImages.layer(({ gen, files }) =>
    Effect.sync(() => {
      // The files are already with the composer when the message goes out, which is why its
      // attachments are empty.
      handFilesToComposer(files)
      return AppMsg.ProcessedImages({ gen, attachments: [], error: null })
    }),
  ),

  ScheduleAppStreamFlush.layer(({ gen, delayMs, wakeAt }) =>
    Effect.as(Effect.sleep(Math.max(0, delayMs)), AppMsg.IdleFlushElapsed({ gen, at: wakeAt })),
  ),
  ScheduleAppFadeSettle.layer(({ messageId }) => Effect.as(Effect.sleep(FADE_MS), AppMsg.FadeSettled({ messageId }))),
)

/** The fields that are given, and a text also when there are only attachments. Empty: there is nothing to send. */
function agentPrompt(prompt: Omit<Parameters<typeof SubmitAppPrompt>[0], 'conversationId'>): AgentPrompt {
  const { text, attachments, fileAttachments = [], ...traits } = prompt
  const images = normalizeImageAttachments(attachments)
  const files = fileAttachments.filter(({ status }) => status !== 'error')
  // Images go before files: with two images and one file the text is the one for two images. It is
  // used only when the person's own text is blank.
  const standIn = images.length > 0 ? imageAnalysisPrompt(images.length) : files.length > 0 ? FILE_ANALYSIS_PROMPT : ''
  // Traits that are false, zero, empty or missing are left out. Method and text come after the
  // spread, so no trait can replace them. A delivery of "steer" picks the method and is also sent
  // as a trait.
  return {
    ...Object.fromEntries(Object.entries(traits).filter(([, value]) => value)),
    method: traits.delivery === 'steer' ? 'steer' : 'submit',
    text: text.trim() || standIn,
    ...(images.length > 0 && {
      // Other hosts read the type under the second name.
      attachments: images.map(({ id, name, mimeType, data }) => ({ id, name, mimeType, mime_type: mimeType, data })),
    }),
    ...(files.length > 0 && {
      fileAttachments: files.map(({ id, name, mimeType, sizeBytes, category, extractedText, dataBase64, status }) => ({
        id,
        name,
        mimeType,
        sizeBytes,
        category,
        status,
        ...(extractedText !== undefined && { extractedText }),
        ...(dataBase64 !== undefined && { dataBase64 }),
      })),
    }),
  }
}

/** Without an id the host takes the conversation that it considers current. */
function named(conversationId = ''): { conversationId?: string } {
  // " t " gives the id "t", while a blank or absent id gives an object without the field, not one
  // with an empty string.
  const id = conversationId.trim()
  return id ? { conversationId: id } : {}
}
