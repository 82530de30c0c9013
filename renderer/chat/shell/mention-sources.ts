/*
 * Gathers from the app model what the composer suggests. Each list is derived from just the fields
 * it needs, and its entries are built per item, so a change elsewhere in the model, such as a
 * typed letter, gives no reason to build them again. The results are spread into the composer as
 * props.
 */
import { derive, perItem } from '#platform/page/index.ts'
import type { DelegateId } from '#shared/commands/delegate-command.ts'
import type { ThreadRef } from '#shared/contracts/composer-payload.ts'
import { shouldBypassCloudAuthForSubmit } from '#shared/models/model-selection.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { conversationDisplayTitle } from '../../app/model/conversations.ts'
import { modelPickerRows } from '../../app/model/model-rows.ts'
import type { ModelPickerOption } from '../../base/model-labels.ts'
import type { ConversationSummary } from '../../cloud/sync/conversation-summaries.ts'
import type { ExternalDelegateEntry, MentionModel, SuggestionSources } from '../../composer/suggest/types.ts'

/**
 * Counted after the shown conversation is taken out: of 30 with the shown one among them, 29
 * remain and the first 24 are offered, in the order the model has them.
 */
const MOST_THREADS = 24

/** What a prompt can refer to with `@`, and the tasks that `/tbench` offers. */
export const mentionSources = (model: AppModel): SuggestionSources => ({
  models: mentionModels(modelRows(model), model.authState === 'local_only'),
  mentionThreads: mentionThreads(model.conversations, model.conversationId),
  tbenchTasks: model.tbenchTasks,
  externalDelegates: externalDelegates(model.delegates),
})

const delegateEntries: Readonly<Record<DelegateId, ExternalDelegateEntry>> = {
  claude: { id: 'claude', label: '@claude', detail: 'Claude Code helps', mention: '@claude', slashCommand: 'claude' },
  antigravity: { id: 'antigravity', label: '@agy', detail: 'Antigravity helps', mention: '@agy', slashCommand: 'agy' },
}
const externalDelegates = derive((ids: readonly DelegateId[]) => ids.map((id) => delegateEntries[id]))

const modelRows = modelPickerRows()

/**
 * The provider's name is preferred, then its id. Only null or undefined moves on to the next, so
 * an empty name would stay empty.
 */
const mentionModel = perItem(
  ({ id, name, providerName, providerId, contextTokens, disabled }: ModelPickerOption): MentionModel => ({
    id,
    contextTokens,
    label: name,
    disabled,
    provider: providerName ?? providerId ?? 'Vantrel',
  }),
)

/** Without an account, the models of the cloud can't answer. */
const mentionModels = derive((rows: readonly ModelPickerOption[], localOnly: boolean) =>
  rows.filter(({ id }) => !localOnly || shouldBypassCloudAuthForSubmit(id)).map(mentionModel),
)

const threadRef = perItem(
  (summary: ConversationSummary): ThreadRef => ({
    id: summary.id,
    title: conversationDisplayTitle(summary),
    kind: 'thread',
  }),
)

/** The shown one knows itself. */
const mentionThreads = derive((conversations: readonly ConversationSummary[], shownId: string) =>
  conversations
    .filter(({ id }) => id !== shownId)
    .slice(0, MOST_THREADS)
    .map(threadRef),
)
