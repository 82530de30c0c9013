import { type Fresh, set } from '#platform/page/index.ts'
import { type DelegateId, parseDelegateSlashCommand } from '#shared/commands/delegate-command.ts'
import { parseTBenchCommand } from '#shared/commands/tbench-command.ts'
import type { ImageAttachment } from '#shared/contracts/composer-payload.ts'
import type { PromptTraits, RecallEntry } from '#shared/ipc/events.ts'
import { AGENT_TAVIK_MODEL_OPTION_ID, QWEN4_LOCAL_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import { pickerModels } from '#shared/models/picker-models.ts'
import { redactCloudTunnelInvites } from '#shared/net/cloud-invite.ts'
import { stripModelLabelDecorations } from '../../base/model-labels.ts'
import type { ConversationSummary } from '../../cloud/sync/conversation-summaries.ts'
import { conversationTitleFromText } from '../../session/conversation-title.ts'
import { mentionedModel } from '../../session/drafts.ts'
import { isKeptInCloud } from '../model/account.ts'
import type { AppModel } from '../model/app-model.ts'
import type { AppStep } from '../model/app-shape.ts'
import { removeBackgroundThread } from '../model/background-threads.ts'
import { FollowThread } from '../model/commands/page.ts'
import { NotePartlyHere, RunTBenchSlash, SaveAppUserMessage, SubmitAppPrompt } from '../model/commands/turns.ts'
import type { SentPrompt } from '../model/composer-fields.ts'
import { isInCloud, upsertConversationSummary } from '../model/conversations.ts'
import { otherModel } from '../model/local-model.ts'
import { tbenchStatusPhase } from '../model/tbench-status.ts'
import { type AppMessage, addPrompt, isOfThisPage } from '../model/transcript.ts'
import { composePromptText, type PromptParts } from './compose-prompt.ts'
import { growingReply } from './events/turn.ts'
import { saveEntry } from './sidebar.ts'

export interface TurnPrompt extends PromptParts {
  /** Under which it was kept before it was sent. */
  readonly id?: string
  readonly attachments?: readonly ImageAttachment[]
  /** Answers in place of the chosen one, unless it mentions another. */
  readonly model?: string
  /** Those that a new turn doesn't give it itself. */
  readonly traits?: Pick<PromptTraits, 'bypassFastPath' | 'isBehind' | 'isRetry' | 'escalateFastPathRuleId'>
}

/**
 * Begins a turn in the shown conversation, or in a new one when none is shown. Every prompt that doesn't go into a
 * running turn comes through here.
 */
export function startTurn(model: AppModel, prompt: TurnPrompt, fresh: Fresh): AppStep {
  const { attachments, fileAttachments, traits } = prompt
  const text = composePromptText(prompt)
  const shownText = redactCloudTunnelInvites(text)
  const tbench = attachments?.length || fileAttachments?.length ? null : parseTBenchCommand(text)
  const selectedModel = model.selectedModel.trim() || AGENT_TAVIK_MODEL_OPTION_ID
  const own = ownModel(prompt)
  const answersWith = own ?? selectedModel
  const conversationId = model.conversationId || fresh.uuid()
  const activeTurnId = fresh.uuid()
  const shown = { text: shownText, attachments, fileAttachments }
  const models = { model: answersWith, ...(own && { usualModel: selectedModel }) }
  const status = tbench ? tbenchStatusPhase(tbench) : startingStatus(model, answersWith)
  const summary = summaryOf(model, conversationId, prompt, shownText, fresh.now)

  const next = set(model, {
    ...addPrompt(model, shown, {
      startedAtMs: fresh.now,
      ...models,
      ...status,
      ...(!isKeptInCloud(model) && { staysHere: true }),
    }),
    selectedModel,
    conversationId,
    activeTurnId,
    sentPrompts: [...model.sentPrompts, sentPrompt(model, prompt, conversationId, fresh)],
    conversations: upsertConversationSummary(model.conversations, summary),
    newChatProjectId: null,
    askedFolder: '',
    heardElsewhere: countElsewhere(model.messages),
    isArchived: false,
    submitting: true,
    streaming: true,
    lastDeliveryAt: -1,
    idleTimerArmed: false,
    idleFlushDueAt: 0,
    flushGen: model.flushGen + 1,
    backgroundThreads: removeBackgroundThread(model.backgroundThreads, conversationId),
  })
  return [
    next,
    tbench
      ? RunTBenchSlash({ conversationId, commandText: text, isBehind: traits?.isBehind })
      : SubmitAppPrompt({
          ...traits,
          conversationId,
          turnId: activeTurnId,
          text: withDelegationHint(model, text),
          attachments,
          fileAttachments,
          model: own,
          recall: recallOf(model),
        }),
    isKeptInCloud(model) &&
      SaveAppUserMessage({
        conversationId,
        turnId: activeTurnId,
        text: shownText,
        attachments,
        cwd: model.cwd,
        ...(model.lastSyncedSeq === 0 && { title: summary.title }),
        model: answersWith,
        projectId: model.newChatProjectId ?? undefined,
      }),
    summary.accountId !== undefined &&
      isDivided(model) &&
      NotePartlyHere({ conversationId, accountId: summary.accountId }),
    model.isArchived && saveEntry(model, summary, { archived: false }),
    // The account gets the conversation with this prompt, and would list it as any other.
    summary.pinned &&
      isKeptInCloud(model) &&
      !isInCloud(model, conversationId) &&
      saveEntry(model, summary, { pinned: true }),
    FollowThread(),
  ]
}

/** It is kept until the agent has it. */
const sentPrompt = (
  { conversationId }: AppModel,
  { id, text, chips, attachments, fileAttachments }: TurnPrompt,
  begins: string,
  fresh: Fresh,
): SentPrompt => ({
  id: id ?? fresh.uuid(),
  conversationId,
  ...(!conversationId && { begins }),
  text,
  ...(chips && { chips }),
  ...(attachments && { attachments }),
  ...(fileAttachments && { fileAttachments }),
  createdAtMs: fresh.now,
})

/** The account gets only what is said from now on, or has only what was said before. */
const isDivided = (model: AppModel) =>
  model.messages.length > 0 &&
  isKeptInCloud(model) !== model.conversations.some(({ id, accountId }) => id === model.conversationId && accountId)

/** What answers this one prompt, whatever is chosen. */
export const ownModel = ({ chips = [], model }: TurnPrompt): string | undefined => mentionedModel(chips) ?? model

function summaryOf(
  { authAccountId, awaitedAccountId, conversations, cwd, newChatProjectId }: AppModel,
  id: string,
  { attachments = [], text }: TurnPrompt,
  shownText: string,
  updatedMs: number,
): ConversationSummary {
  const known = conversations.find((conversation) => conversation.id === id)
  const accountId = authAccountId || awaitedAccountId
  const imageTitle = attachments.length > 1 ? `${attachments.length} images` : (attachments[0]?.name ?? '')
  // Documents and references would only blur it.
  const title = conversationTitleFromText(redactCloudTunnelInvites(text)) || conversationTitleFromText(shownText)
  return {
    sourceDevice: '',
    ...(newChatProjectId && { projectId: newChatProjectId }),
    ...known,
    ...(accountId && { accountId }),
    id,
    title: known?.title.trim() ? known.title : title || imageTitle,
    workspace: cwd || (known?.workspace ?? ''),
    updatedMs,
  }
}

/** Who mentions a coding agent that may be delegated to wants that part of the work done by it. */
function withDelegationHint({ delegates }: AppModel, text: string): string {
  const target = parseDelegateSlashCommand(text)?.delegateId
  return target && delegates.includes(target) ? `${delegationHint(target)}\n\n${text}` : text
}

function delegationHint(target: DelegateId): string {
  const [name, tool] = target === 'claude' ? ['@claude', 'delegate_claude'] : ['@agy', 'delegate_antigravity']
  return `<delegation_hint>The user mentioned ${name} in this prompt. Delegate the ${name}-scoped portion using delegate_agent({ target: "${target}", mode: "worktree_patch", description, prompt }) (or external_agents.${tool} via call_dynamic_tool).</delegation_hint>`
}

/**
 * What was said since this page's last words. The agent of this machine doesn't know it when it came from the cloud. Some may
 * also have come to stand above them: then it gets all, and finds out itself what it doesn't know.
 */
function recallOf(model: AppModel): PromptTraits['recall'] {
  const since = model.messages.findLastIndex(isOfThisPage) + 1
  const hasNewsAbove = countElsewhere(model.messages.slice(0, since)) > model.heardElsewhere
  const messages = hasNewsAbove ? model.messages : model.messages.slice(since)
  if (!isKeptInCloud(model) || messages.length === 0) return undefined
  return messages.flatMap(({ attachments = [], role, streaming, text }, index): RecallEntry[] => {
    const next = messages[index + 1]
    const reply = next?.role === 'assistant' ? next : undefined
    // What still grows is told the next time, as a whole.
    if (streaming || reply?.streaming) return []
    const pictures = attachments.map(({ name }) => name)
    if (role === 'user') return [{ task: text, reply: reply?.text ?? '', ...(pictures.length > 0 && { pictures }) }]
    return messages[index - 1]?.role === 'user' ? [] : [{ task: '', reply: text }]
  })
}

/** Of those that are complete. */
const countElsewhere = (messages: readonly AppMessage[]): number =>
  messages.filter((message) => !isOfThisPage(message) && !message.streaming).length

/**
 * Hands a prompt to the agent while it works. What it still says until it has read that belongs to the reply above, so
 * that is stored first. What is said into a turn that stays on this computer does so, too.
 */
export function steerTurn(model: AppModel, prompt: TurnPrompt, fresh: Fresh): AppStep {
  const { attachments, fileAttachments, traits } = prompt
  const { conversationId, conversations, selectedModel } = model
  const staysHere = !isKeptInCloud(model) || model.messages[growingReply(model)]?.staysHere
  const text = composePromptText(prompt)
  const shown = { text: redactCloudTunnelInvites(text), attachments, fileAttachments }
  const turnId = fresh.uuid()
  const known = conversations.find(({ id }) => id === conversationId)
  const summary = staysHere ? known : summaryOf(model, conversationId, prompt, shown.text, fresh.now)
  const reply = {
    startedAtMs: fresh.now,
    model: selectedModel,
    statusPhase: 'Steering',
    statusDetail: modelName(model, selectedModel),
    awaitedTurnId: turnId,
    ...(staysHere && { staysHere }),
  }
  return [
    set(model, {
      ...addPrompt(model, shown, reply),
      sentPrompts: [...model.sentPrompts, sentPrompt(model, prompt, conversationId, fresh)],
      submitting: true,
    }),
    SubmitAppPrompt({
      ...traits,
      conversationId,
      turnId,
      text,
      attachments,
      fileAttachments,
      model: ownModel(prompt),
      delivery: 'steer',
    }),
    // The account gets it once the agent has read it.
    summary?.accountId !== undefined && NotePartlyHere({ conversationId, accountId: summary.accountId }),
    FollowThread(),
  ]
}

export type StatusWords = Pick<AppMessage, 'statusPhase' | 'statusDetail'>

/** What a reply says until the agent tells what it does. A model of this machine may have to be loaded first. */
export function startingStatus(model: AppModel, modelId: string): StatusWords {
  if (modelId !== QWEN4_LOCAL_MODEL_OPTION_ID)
    return { statusPhase: 'Sending', statusDetail: modelName(model, modelId) }
  const { hardware, qwen4 } = model.localModel ?? {}
  const { startupDetail, startupPhase, state } = qwen4?.server ?? {}
  const other = otherModel(model.localModel)
  const runtime = runtimes[hardware?.backend ?? 'none'] ?? 'Local Quorlix'
  if (state === 'starting') {
    const statusDetail = startupDetail || other?.name || `Initializing ${runtime}`
    return { statusPhase: startupPhase || 'Loading model', statusDetail }
  }
  const isThere = state === 'ready' || other?.isOnServer
  const place = other ? '' : ` · ${isThere ? runtime : `local ${runtime} runtime`}`
  return { statusPhase: isThere ? 'Sending' : 'Starting', statusDetail: (other ?? pickerModels.qwen4).name + place }
}

const runtimes: Readonly<Record<string, string>> = { cuda: 'CUDA', metal: 'Metal 4' }

export const modelName = ({ availableModels }: AppModel, modelId: string): string =>
  stripModelLabelDecorations(availableModels.find(({ id }) => id === modelId)?.name ?? modelId)
