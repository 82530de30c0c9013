/*
 * Declares how connected agents are stored, listed and changed, for an account or a team. The
 * arguments and results are derived from the one table, and the public functions are declared
 * first so that their twins can be made from the same object.
 */
import { AgentRuntimeCapabilities, AgentRuntimeKind } from '#shared/contracts/agent-runtime.ts'
import { AgentRuntimeStatus, RuntimeHostScope, RuntimeTransportConfig } from '../records/agent-runtimes.ts'
import { docOf, group, mutation, query, refusal, table, twinsOf } from './define.ts'
import { either, flag, list, maybe, number, orNull, record, text, without } from './fields.ts'

/** Agents that an account or a team has connected. */

const tables = {
  agentRuntimes: table(
    {
      ...text('runtimeId accountId'),
      ...maybe(text('teamId')),
      ...text('displayName'),
      kind: AgentRuntimeKind,
      ...maybe(text('registryAgentId')),
      transportConfig: RuntimeTransportConfig,
      hostScope: RuntimeHostScope,
      ...maybe(text('desktopHostId')),
      capabilities: AgentRuntimeCapabilities,
      status: AgentRuntimeStatus,
      ...maybe(text('version')),
      ...flag('managedPolicyLocked'),
      ...maybe(text('providerAccountId')),
      ...maybe(number('lastCheckedAtMs')),
      ...maybe(text('lastError')),
      ...number('createdAtMs updatedAtMs'),
    },
    {
      by_runtimeId: 'runtimeId',
      by_accountId: 'accountId updatedAtMs',
      by_account_runtimeId: 'accountId runtimeId',
      by_teamId: 'teamId updatedAtMs',
      by_account_desktopHostId: 'accountId desktopHostId',
    },
  ),
}
const AgentRuntime = docOf(tables.agentRuntimes)

/**
 * The account id isn't accepted as input. The later spread turns the required
 * `managedPolicyLocked` into an optional one, so it must stay after the table's fields.
 */
const input = {
  ...without(tables.agentRuntimes.fields, 'accountId createdAtMs updatedAtMs'),
  ...maybe(flag('managedPolicyLocked')),
  ...maybe(number('nowMs')),
}

const AgentRuntimeForbiddenError = refusal('AgentRuntimeForbiddenError', text('reason'))
const InvalidAgentRuntimeError = refusal('InvalidAgentRuntimeError', text('reason'))

/**
 * In `patchStatus` a missing `lastError` is no request to remove the old one; `clearLastError`
 * exists to say that. Its result can be null, while `upsert` must return a runtime.
 */
const functions = {
  listByAccount: query(maybe(text('teamId')), list(AgentRuntime)),
  listByTeam: query(text('teamId'), list(AgentRuntime)),
  getById: query(text('runtimeId'), orNull(AgentRuntime)),
  upsert: mutation(input, AgentRuntime, either(AgentRuntimeForbiddenError, InvalidAgentRuntimeError)),
  patchStatus: mutation(
    {
      ...text('runtimeId'),
      status: AgentRuntimeStatus,
      ...maybe(text('lastError')),
      ...maybe(flag('clearLastError')),
      ...maybe(number('lastCheckedAtMs nowMs')),
    },
    orNull(AgentRuntime),
    AgentRuntimeForbiddenError,
  ),
  remove: mutation(text('runtimeId'), record(flag('removed')), AgentRuntimeForbiddenError),
}

/**
 * A function added to `functions` gets its twin without further work. The twins are spread last,
 * so one with the same name would replace the original.
 */
export const agentRuntimes = group('agentRuntimes', { tables, functions: { ...functions, ...twinsOf(functions) } })
