/*
 * Keeps records of wrapped data keys for each tenant and of the key configurations of teams, and
 * describes how stored texts are read in pages and patched. All its functions are internal. The
 * key functions look up, store, rotate and rewrap the rows of the two tables. The backfill
 * functions go down step by step, from accounts to conversations, then to turns and turn events,
 * and write back through patches that state what was read before. Those texts live in documents of
 * other contracts, not in these tables.
 */
import { Schema } from 'effect'
import { ConversationDoc, TurnDoc, TurnRequest, TurnSnapshot } from './conversations.ts'
import { docOf, group, internalMutation, internalQuery, table } from './define.ts'
import { flag, list, maybe, nullable, number, oneOf, only, orNull, record, text, texts } from './fields.ts'
import { TurnEventDoc } from './turn-events.ts'

/** The keys with which the backend itself encrypts texts, and how older texts are encrypted afterwards. */

const CmkStatus = oneOf('pending_verify active key_unavailable revoked')
/**
 * `local_dev` is possible for tenant keys only.
 */
const KmsProvider = oneOf('gcp_kms aws_kms local_dev')
/**
 * The same list without `local_dev`, so a team's configuration that names it does not decode.
 */
const CmkKmsProvider = oneOf('gcp_kms aws_kms')
/**
 * Says what `tenantId` is an id of. The two belong together, and lookups by tenant need both.
 */
const TenantScope = oneOf('account team workspace')
/**
 * Three states let several epochs of one tenant stand side by side: a replaced key can stay as
 * `decrypt_only` for texts written under it.
 */
const TenantKeyStatus = oneOf('active decrypt_only revoked')

/**
 * `by_tenant_epoch` finds the key for a text that names its epoch, for example team, id and epoch
 * 3, and `by_tenant_status` finds the active one. `by_kmsKeyVersion` cuts across tenants, which
 * suits a search for keys to rewrap. `keyEpoch` and `kmsKeyVersion` count different things: the
 * first numbers a tenant's data keys, the second belongs to the key that wraps them.
 */
const tables = {
  /** Keys that teams bring along. */
  cmkConfigurations: table(
    {
      ...text('teamId cmkKeyId'),
      kmsProvider: CmkKmsProvider,
      ...text('kmsKeyResource serviceAccountEmail'),
      status: CmkStatus,
      ...number('lastVerifiedMs createdMs'),
    },
    { by_teamId: 'teamId', by_cmkKeyId: 'cmkKeyId', by_status: 'status' },
  ),
  tenantEncryptionKeys: table(
    {
      tenantScope: TenantScope,
      ...text('tenantId'),
      ...number('keyEpoch'),
      kmsProvider: KmsProvider,
      ...text('kmsKeyResource kmsKeyVersion'),
      ...maybe(text('hkdfSaltKeyVersion')),
      ...text('wrappedDekB64'),
      ...maybe(text('cmkConfigId')),
      status: TenantKeyStatus,
      ...number('writeCountEstimate createdMs'),
      ...maybe(number('rotatedAtMs revokedAtMs')),
    },
    {
      by_tenant_epoch: 'tenantScope tenantId keyEpoch',
      by_tenant_status: 'tenantScope tenantId status',
      by_kmsKeyVersion: 'kmsKeyVersion',
      by_cmkConfigId: 'cmkConfigId',
    },
  ),
}
/**
 * Holds the data key only as `wrappedDekB64`, so a reader still has to unwrap it before use.
 */
const TenantKey = docOf(tables.tenantEncryptionKeys)
/**
 * `lastVerifiedMs` is required, so a configuration in `pending_verify` must carry a number as
 * well.
 */
const CmkConfig = docOf(tables.cmkConfigurations)

/**
 * Takes the two fields from the table itself, so the arguments of the key functions keep the types
 * of the stored row.
 */
const tenant = only(tables.tenantEncryptionKeys.fields, 'tenantScope tenantId')

/**
 * A reader passes `continueCursor` back as `cursor` until `isDone` is true. An empty `page` alone
 * is no sign of the end.
 */
const pageOf = <Doc extends Schema.Constraint>(doc: Doc) =>
  record({ page: list(doc), ...flag('isDone'), ...text('continueCursor') })
/**
 * The first call has no cursor yet and can send null or leave it out.
 */
const cursor = maybe({ ...nullable(text('cursor')), ...number('limit') })

/** A text is only replaced when it still is what it was when it was read. */
const TurnBackfillPatch = record({
  ...text('docId accountId turnId'),
  ...number('expectedUpdatedMs'),
  ...maybe({ request: TurnRequest, ...text('workspace'), snapshot: TurnSnapshot, ...text('error') }),
})
/**
 * The texts go in pairs, as `expectedText` with `text`. Each half is optional by itself, so the
 * schema accepts one without the other. Where a turn is checked by its `expectedUpdatedMs`, an
 * event is checked text by text.
 */
const TurnEventBackfillPatch = record({
  ...text('docId accountId conversationId'),
  ...number('sequence'),
  ...maybe(text('expectedText text expectedToolArgs toolArgs expectedDiff diff')),
})

/**
 * Only `accountId` and the count are sure to be there; the id is what the page functions take
 * next.
 */
const BackfillAccount = record({
  ...text('accountId'),
  ...maybe(text('email displayName githubLogin')),
  ...number('conversationSampleCount'),
})

/**
 * A conversation that was not patched is an ordinary answer with `patched` false, not an error.
 */
const PatchConversationBackfillResult = record({ ...flag('patched'), ...maybe(text('skippedReason')) })
/**
 * Names the turns left out, so that just these can be read again and retried: with ten patches and
 * two skipped, the count is 8 and the list has two ids.
 */
const PatchTurnsBackfillResult = record({ ...number('patchedCount'), ...texts('skippedTurnIds') })
/**
 * A bare sequence number does not say which conversation it belongs to, so the answer is clear
 * only if a batch stays within one.
 */
const PatchTurnEventsBackfillResult = record({ ...number('patchedCount'), skippedSequences: list(Schema.Number) })

/**
 * `rotateTenantKeyInternal` takes no `keyEpoch`, so the number of the new key is settled inside
 * it, whereas `rekeyWrappedDekInternal` names an existing epoch and replaces only its wrapping.
 * Rewrapping must keep the same data key, or texts of that epoch could no longer be decrypted. The
 * upserts take the fields of the table without `_id`, so the row to replace has to be found by its
 * other fields. Null from a rewrap or a status update means that no row was returned.
 */
export const encryptionKeys = group('encryptionKeys', {
  tables,
  functions: {
    getActiveTenantKeyInternal: internalQuery(tenant, orNull(TenantKey)),
    getTenantKeyByEpochInternal: internalQuery({ ...tenant, ...number('keyEpoch') }, orNull(TenantKey)),
    listTenantKeysInternal: internalQuery(tenant, list(TenantKey)),
    listKeysNeedingRekeyInternal: internalQuery(
      { ...text('targetKmsKeyVersion'), ...maybe(number('limit')) },
      list(TenantKey),
    ),
    upsertTenantKeyInternal: internalMutation(tables.tenantEncryptionKeys.fields, TenantKey),
    rotateTenantKeyInternal: internalMutation(
      {
        ...tenant,
        kmsProvider: KmsProvider,
        ...text('kmsKeyResource kmsKeyVersion wrappedDekB64'),
        ...maybe(text('cmkConfigId')),
        ...number('nowMs'),
      },
      TenantKey,
    ),
    rekeyWrappedDekInternal: internalMutation(
      { ...tenant, ...number('keyEpoch'), ...text('kmsKeyVersion wrappedDekB64') },
      orNull(TenantKey),
    ),
    getTeamCmkConfigInternal: internalQuery(text('teamId'), orNull(CmkConfig)),
    getCmkConfigByIdInternal: internalQuery(text('cmkKeyId'), orNull(CmkConfig)),
    upsertCmkConfigInternal: internalMutation(tables.cmkConfigurations.fields, CmkConfig),
    updateCmkConfigStatusInternal: internalMutation(
      { ...text('teamId'), status: CmkStatus, ...maybe(number('lastVerifiedMs')) },
      orNull(CmkConfig),
    ),
    listAccountsForBackfillInternal: internalQuery(
      maybe({ ...text('query accountId'), ...number('limit') }),
      list(BackfillAccount),
    ),
    listConversationsPageForBackfillInternal: internalQuery(
      { ...maybe(text('accountId externalId')), ...cursor },
      pageOf(ConversationDoc),
    ),
    listTurnsPageForBackfillInternal: internalQuery(
      { ...text('accountId conversationId'), ...cursor },
      pageOf(TurnDoc),
    ),
    listTurnEventsPageForBackfillInternal: internalQuery(
      { ...text('accountId conversationId'), ...cursor },
      pageOf(TurnEventDoc),
    ),
    patchConversationBackfillInternal: internalMutation(
      {
        ...text('docId accountId externalId'),
        ...maybe(
          text('expectedTitle title expectedTriageSummary triageSummary expectedBlockedQuestion blockedQuestion'),
        ),
      },
      PatchConversationBackfillResult,
    ),
    patchTurnsBackfillBatchInternal: internalMutation({ patches: list(TurnBackfillPatch) }, PatchTurnsBackfillResult),
    patchTurnEventsBackfillBatchInternal: internalMutation(
      { patches: list(TurnEventBackfillPatch) },
      PatchTurnEventsBackfillResult,
    ),
  },
})
