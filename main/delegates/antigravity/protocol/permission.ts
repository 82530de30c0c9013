import { type JsonRecord, listOf, recordOf, trimmedTextOf } from '#shared/json/fields.ts'
import type { AcpPermissionOption, AcpPermissionPrompt } from '../runner-events.ts'
import { toolInput, touchedPaths } from './tool-call.ts'

/** What a person or a rule says to a request. */
export interface PermissionDecision {
  readonly isApproved: boolean
  /** Also from now on, if the agent offers that. */
  readonly always?: boolean
}

/** Reads what the agent wants to do. `isChoice`: there are several ways to say yes, and none to say no. */
export function describePermission(
  params: JsonRecord,
  call: JsonRecord,
): Omit<AcpPermissionPrompt, 'requestId'> & { readonly isChoice: boolean } {
  const input = toolInput(call)
  const toolCallId = trimmedTextOf(call.toolCallId) ?? ''
  const command = trimmedTextOf(input.CommandLine ?? input.command) ?? ''
  const paths = touchedPaths(call)
  const isClear = command || paths.length > 0 || Object.keys(input).length === 0
  const options = listOf(params.options, readOption)
  const kinds = options.map(({ kind }) => kind)
  const isOpen = kinds.filter(isAllow).length >= 2 && !kinds.some(isReject)
  return {
    toolCallId,
    title: trimmedTextOf(call.title) ?? 'Permission requested',
    command,
    paths,
    details: isClear ? '' : JSON.stringify(input),
    options,
    securityWarning: warningOf(params) ?? warningOf(call) ?? null,
    isChoice: toolCallId.startsWith('interaction_') || isOpen,
  }
}

/** The option that says what was decided; none when the agent offers nothing like it. */
export function pickPermissionOption(
  options: readonly AcpPermissionOption[],
  { always, isApproved }: PermissionDecision,
): string | undefined {
  const first = (holds: (kind: string) => boolean) => options.find(({ kind }) => holds(kind))?.optionId
  if (!isApproved) return first(isReject)
  const lasting = always ? first((kind) => kind === 'allow_always') : undefined
  return lasting ?? first((kind) => kind === 'allow_once') ?? first((kind) => !isReject(kind))
}

function readOption(value: unknown): AcpPermissionOption | undefined {
  const option = recordOf(value)
  const optionId = trimmedTextOf(option?.optionId)
  if (!optionId) return undefined
  return { optionId, name: trimmedTextOf(option?.name) ?? optionId, kind: trimmedTextOf(option?.kind) ?? 'allow_once' }
}

function warningOf({ _meta }: JsonRecord): string | undefined {
  const meta = recordOf(_meta)
  const security = (recordOf(meta?.agy) ?? recordOf(meta?.antigravity))?.security
  return trimmedTextOf(recordOf(security)?.warning)
}

const isAllow = (kind: string) => kind.startsWith('allow_')
const isReject = (kind: string) => kind.startsWith('reject_')
