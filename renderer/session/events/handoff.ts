/*
 * Reads a handoff out of an event's arguments and works out which fields of the session it
 * changes. parseHandoffEvent decides whether the event is a handoff at all and reads its fields
 * leniently, one by one. placeAfter then turns the result into a patch that can be assigned to the
 * session.
 */
import { Schema } from 'effect'
import { AgentRuntimeKind } from '#shared/contracts/agent-runtime.ts'
import { type ChatSessionSnapshot, ExecutionTarget, SessionHandoff } from '#shared/contracts/chat-session.ts'
import { numberOf, parseRecord, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { maybeFlag, number, type Reader, recordReader } from '#shared/json/readers.ts'
import type { ChatEventV2 } from '../../cloud/contract/events.ts'

/**
 * Stands in when a handoff names no budget that reads as a number.
 */
const TOKEN_BUDGET = 16_000

/**
 * Taken from the schemas, so that a kind or target added there is known here as well.
 */
const kinds = SessionHandoff.fields.kind.literals
const targets = ExecutionTarget.literals
const isRuntimeKind = Schema.is(AgentRuntimeKind)

/** The handoff that an event tells; null for any other event. */
export function parseHandoffEvent(event: ChatEventV2): SessionHandoff | null {
  const { toolName, stopReason, toolArgs, createdAtMs } = event
  // Either name makes the event a candidate, but the kind has to stand in the arguments: a
  // 'context_handoff' with an unknown kind gives null.
  const isHandoff = toolName === 'context_handoff' || kinds.some((kind) => kind === stopReason)
  const told = isHandoff ? parseRecord(toolArgs) : undefined
  const kind = kinds.find((known) => known === told?.kind)
  return kind ? { kind, ...readHandoff(told), createdAtMs: numberOf(told?.createdAtMs) ?? createdAtMs } : null
}

const target: Reader<ExecutionTarget | undefined> = (value) => targets.find((known) => known === value)
/** Null says that there is none any more. */
const textOrNone: Reader<string | null | undefined> = (value) => (value === null ? null : textOf(value))

/**
 * Blank texts count as not told, so a fromModel of ' ' disappears instead of failing the whole
 * handoff.
 */
const readHandoff = recordReader<Omit<SessionHandoff, 'kind' | 'createdAtMs'>>({
  fromModel: trimmedTextOf,
  toModel: trimmedTextOf,
  fromProviderAccountId: trimmedTextOf,
  toProviderAccountId: trimmedTextOf,
  fromRuntimeId: trimmedTextOf,
  toRuntimeId: trimmedTextOf,
  fromRuntimeLabel: trimmedTextOf,
  toRuntimeLabel: trimmedTextOf,
  fromRuntimeKind: trimmedTextOf,
  toRuntimeKind: trimmedTextOf,
  fromHarness: trimmedTextOf,
  toHarness: trimmedTextOf,
  fromTarget: target,
  toTarget: target,
  toDesktopHostId: textOrNone,
  desktopHostLabel: textOrNone,
  branchName: trimmedTextOf,
  headSha: trimmedTextOf,
  remotePrUrl: trimmedTextOf,
  remotePrBranch: trimmedTextOf,
  remotePrCheckedOut: maybeFlag,
  dirtyPatchApplied: maybeFlag,
  estimatedTokens: number(),
  tokenBudget: (value) => numberOf(value) ?? TOKEN_BUDGET,
  omittedTurnsCount: number(),
  // Only a real true counts; 1 reads as false.
  wasCompacted: (value) => value === true,
})

/** Where the session goes on after a handoff. What the handoff doesn't name stays. */
export function placeAfter(handoff: SessionHandoff): Partial<ChatSessionSnapshot> {
  const { toRuntimeKind } = handoff
  // A runtime kind that the schema doesn't know stays in the handoff but doesn't reach the
  // session.
  const moved = {
    model: handoff.toModel,
    providerAccountId: handoff.toProviderAccountId,
    runtimeId: handoff.toRuntimeId,
    runtimeKind: isRuntimeKind(toRuntimeKind) ? toRuntimeKind : undefined,
    runtimeLabel: handoff.toRuntimeLabel,
    harness: handoff.toHarness,
    executionTarget: handoff.toTarget,
    desktopHostId: handoff.toDesktopHostId,
    branchName: handoff.branchName,
  }
  // Undefined has to go, or assigning the patch would wipe what the session has. Null stays,
  // because a toDesktopHostId of null clears the host.
  return Object.fromEntries(Object.entries(moved).filter(([, value]) => value !== undefined))
}
