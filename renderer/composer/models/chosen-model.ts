/*
 * Settles which model, account or agent goes with a prompt, and at what effort. Where the props
 * bring accounts or runtimes, the choice is matched against the resolved rows and the best row is
 * reduced to a `ChosenModel`. Elsewhere the program around decides, and a prompt passes on no more
 * than the model it mentions.
 */
import { modelShortId } from '../../cloud/records/builtin-models.ts'
import type { ComposerProps } from '../model.ts'
import type { ComposerModelOption } from './model-option.ts'
import { defaultManagedModelOptions, resolveComposerModels } from './resolve-models.ts'

/** What answers a prompt, and how hard it thinks. What isn't known is left out. */
export interface ChosenModel
  extends Pick<ComposerModelOption, 'providerAccountId' | 'harness' | 'runtimeId' | 'runtimeKind' | 'runtimeLabel'> {
  readonly model: string
}

export type Effort = 'low' | 'medium' | 'high' | 'max'

/**
 * Matches exactly, so `High` gives `low`, as does undefined.
 */
export const normalizeEffort = (effort: string | undefined): Effort =>
  (['medium', 'high', 'max'] as const).find((known) => known === effort) ?? 'low'

/** Empty where the program around chooses the model by itself. */
export const offeredModels = (props: ComposerProps): readonly ComposerModelOption[] =>
  choosesHere(props) ? resolveComposerModels(props) : (props.models ?? [])

/**
 * An empty list counts too, since an empty array is truthy.
 */
const choosesHere = ({ providerAccounts, runtimes }: ComposerProps) => Boolean(providerAccounts ?? runtimes)

export const isUnavailableModelOption = ({ disabled, status }: ComposerModelOption): boolean =>
  disabled === true || status === 'needs_reauth' || status === 'disconnected' || status === 'error'

/** The row that comes closest to what is wanted. */
export function findComposerModel(
  rows: readonly ComposerModelOption[],
  id: string,
  accountId?: string | null,
  runtimeId?: string | null,
): ComposerModelOption {
  const shortId = modelShortId(id).toLowerCase()
  const isOfAccount = (row: ComposerModelOption) => row.providerAccountId === accountId
  // From strictest to loosest. The last way ignores the id, so the row found may be another model
  // altogether, and callers that care must check it.
  const ways: readonly ((row: ComposerModelOption) => boolean)[] = [
    ...(runtimeId ? [(row: ComposerModelOption) => row.runtimeId === runtimeId] : []),
    ...(accountId ? [(row: ComposerModelOption) => row.id === id && isOfAccount(row) && !row.runtimeId] : []),
    (row) => row.id === id && !row.runtimeId,
    (row) => row.id === id,
    (row) => modelShortId(row.id).toLowerCase() === shortId && (!accountId || isOfAccount(row)),
    (row) => !isUnavailableModelOption(row),
  ]
  // The order of the ways beats the order of the rows: if an agent's row and then an account's row
  // have the wanted id, and no agent or account is asked for, the second is found, because rows
  // without a runtime are tried first.
  const found = ways.map((fits) => rows.find(fits)).find((row) => row !== undefined)
  return found ?? rows[0] ?? defaultManagedModelOptions[0]!
}

/**
 * Fields that are empty are left out rather than set to undefined.
 */
export const toChosenModel = (row: ComposerModelOption, model = row.id): ChosenModel => {
  const { harness, providerAccountId, runtimeId, runtimeKind, runtimeLabel } = row
  return {
    model,
    ...(providerAccountId && { providerAccountId }),
    ...(harness && { harness }),
    ...(runtimeId && { runtimeId }),
    ...(runtimeKind && { runtimeKind }),
    ...(runtimeLabel && { runtimeLabel }),
  }
}

/** What goes with a prompt. A model that the prompt mentions answers with an account of its own. */
export function modelOfPrompt(
  props: ComposerProps,
  mentioned: string | undefined,
): Partial<ChosenModel> & { readonly effort?: Effort } {
  if (!choosesHere(props)) return mentioned ? { model: mentioned } : {}
  const rows = resolveComposerModels(props)
  // Without a chosen model the first row stands in, so there must be one then.
  const { model = rows[0]!.id, providerAccountId: accountId, selectedRuntimeId } = props
  const effort = normalizeEffort(props.effort)
  // The chosen agent has no part in this search, and the mentioned id is kept even if the row has
  // another.
  if (mentioned) return { ...toChosenModel(findComposerModel(rows, mentioned, accountId), mentioned), effort }
  const row = findComposerModel(rows, model, accountId, selectedRuntimeId)
  // The search gives some row even if nothing fits, so this makes sure that it belongs to the
  // chosen agent or, without one, to the chosen account.
  const isListed = selectedRuntimeId
    ? row.runtimeId === selectedRuntimeId
    : !accountId || row.providerAccountId === accountId
  // An agent's row answers under its own id; otherwise the person's id stays, even if the row
  // matched just by its short form.
  if (isListed) return { ...toChosenModel(row, row.runtimeId ? row.id : model), effort }
  // The list may still be on its way. The person's choice holds all the same.
  return {
    model,
    ...(accountId && { providerAccountId: accountId }),
    ...(selectedRuntimeId && { runtimeId: selectedRuntimeId }),
    effort,
  }
}
