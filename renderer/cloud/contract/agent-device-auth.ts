/*
 * Declares the table and the internal functions by which an outside agent gets a token. One row
 * carries a request through its whole life: it is made with two codes and a time of expiry, an
 * approval adds the account, the scopes and the sealed token, and polling hands the outcome to the
 * agent. The agent's side finds the row by the digest of its device code, the person's side by the
 * user code. Once there is a token, its session id serves to revoke it.
 */
import { docOf, group, internalMutation, internalQuery, table } from './define.ts'
import { flag, list, maybe, number, oneOf, orNull, record, text, texts } from './fields.ts'
import { ConversationAccess } from './thread-settings.ts'

/** How outside agents get a token: they show a code, and the person allows it in their account. */

const DeviceCodeStatus = oneOf('pending approved denied consumed expired revoked')

/** Of the codes only a digest is kept, of the token only a sealed copy. */
const tables = {
  agentDeviceCodes: table(
    {
      ...text('deviceCodeHash userCode clientName'),
      ...texts('requestedScopes'),
      ...maybe({ ...text('teamHint projectHint'), accessHint: ConversationAccess }),
      status: DeviceCodeStatus,
      ...maybe({
        ...text('approvedByAccountId approvedTeamId approvedProjectId'),
        approvedDefaultAccess: ConversationAccess,
        ...texts('approvedScopes'),
        ...text('tokenSessionId encryptedToken'),
        ...number('tokenExpiresAtMs approvedAtMs consumedAtMs revokedAtMs lastPolledAtMs'),
      }),
      ...number('createdMs expiresAtMs'),
    },
    {
      by_deviceCodeHash: 'deviceCodeHash',
      by_userCode: 'userCode',
      by_account_created: 'approvedByAccountId createdMs',
      by_tokenSessionId: 'tokenSessionId',
      by_expiresAt: 'expiresAtMs',
    },
  ),
}
/**
 * This is the whole row, with the digest and the sealed token, so it suits only callers that may
 * see both.
 */
const DeviceCode = docOf(tables.agentDeviceCodes)

/**
 * The scopes must be given even where the team, the project and the access are left out.
 */
const approval = {
  ...maybe({ ...text('approvedTeamId approvedProjectId'), approvedDefaultAccess: ConversationAccess }),
  ...texts('approvedScopes'),
}

/**
 * Has no field for the codes or the sealed token. `tokenSessionId` is required here but optional
 * in the table, so a row that never got a token doesn't fit this summary.
 */
const AgentTokenSummary = record({
  ...text('tokenSessionId clientName'),
  ...texts('scopes'),
  ...maybe({ ...text('approvedTeamId approvedProjectId'), approvedDefaultAccess: ConversationAccess }),
  status: DeviceCodeStatus,
  ...number('createdMs'),
  ...maybe(number('approvedAtMs tokenExpiresAtMs revokedAtMs')),
})

/**
 * Polling is a mutation, as a Convex query couldn't write fields such as `lastPolledAtMs`. Its
 * outcomes aren't the stored statuses: a row is `denied`, but the poll says `access_denied`. `doc`
 * can be null, so look at the outcome first. Except for creation and the two lookups, the
 * functions take the current time from the caller.
 */
export const agentDeviceAuth = group('agentDeviceAuth', {
  tables,
  functions: {
    createDeviceCodeInternal: internalMutation(
      {
        ...text('deviceCodeHash userCode clientName'),
        ...texts('requestedScopes'),
        ...maybe({ ...text('teamHint projectHint'), accessHint: ConversationAccess }),
        ...number('createdMs expiresAtMs'),
      },
      DeviceCode,
    ),
    getDeviceCodeByUserCodeInternal: internalQuery(text('userCode'), orNull(DeviceCode)),
    approveDeviceCodeInternal: internalMutation(
      {
        ...text('userCode approvedByAccountId'),
        ...approval,
        ...text('tokenSessionId encryptedToken'),
        ...number('tokenExpiresAtMs nowMs'),
      },
      record({ ...flag('ok'), ...maybe(text('reason')), doc: orNull(DeviceCode) }),
    ),
    denyDeviceCodeInternal: internalMutation(
      { ...text('userCode actorAccountId'), ...number('nowMs') },
      record(flag('ok')),
    ),
    pollDeviceCodeInternal: internalMutation(
      { ...text('deviceCodeHash'), ...maybe(number('minIntervalMs')), ...number('nowMs') },
      record({
        outcome: oneOf('authorization_pending approved access_denied expired_token not_found slow_down'),
        doc: orNull(DeviceCode),
        ...maybe(text('encryptedToken')),
      }),
    ),
    recordIssuedAgentTokenInternal: internalMutation(
      {
        ...text('deviceCodeHash userCode clientName approvedByAccountId'),
        ...approval,
        ...text('tokenSessionId'),
        ...number('tokenExpiresAtMs nowMs'),
      },
      DeviceCode,
    ),
    listAgentTokensByAccountInternal: internalQuery(
      { ...text('accountId'), ...maybe({ ...text('teamId'), ...number('limit') }) },
      list(AgentTokenSummary),
    ),
    revokeAgentTokenInternal: internalMutation(
      { ...text('accountId tokenSessionId'), ...number('nowMs') },
      record(flag('ok')),
    ),
  },
})
