/*
 * Declares tables for API keys, earning preferences and training jobs, with internal functions to
 * read and change them. Rows belong to an account by `accountId`, while keys and jobs also have
 * ids of their own. Several changes report failure in their result, through `ok` and a null row,
 * and not through a refusal, so callers have to look at `ok` before they use what came back.
 */
import { docOf, group, internalMutation, internalQuery, table } from './define.ts'
import { flag, list, maybe, nullable, number, oneOf, orNull, record, text, without } from './fields.ts'
import {
  EarnClassSwitches,
  EarnMode,
  ForgeJobEvent,
  ForgeJobMode,
  ForgeJobStatus,
  MeshPrivacyTier,
} from './mesh-records.ts'

/** The network in which computers lend each other their power: its keys, what an account offers, and trained models. */

const jobEvents = { events: list(ForgeJobEvent) }
/**
 * Names are parted at blanks only, so `mesh:inference` stays one value, colon included.
 */
const MeshApiScope = oneOf('mesh:inference mesh:forge mesh:read')

/**
 * The nullable fields must be present in every row: a key that was never used has `lastUsedAtMs`
 * null, not missing. `by_keyHash` lets a presented key be found by its digest without the key
 * itself being stored.
 */
const tables = {
  /** Of a key only its first characters and its digest are kept. */
  meshApiKeys: table(
    {
      ...text('keyId accountId label prefix keyHashSha256'),
      minTier: MeshPrivacyTier,
      scopes: list(MeshApiScope),
      ...number('createdAtMs'),
      ...nullable(number('lastUsedAtMs revokedAtMs')),
    },
    { by_accountId: 'accountId', by_keyHash: 'keyHashSha256', by_keyId: 'keyId' },
  ),
  meshEarnPreferences: table(
    {
      ...text('accountId'),
      ...flag('enabled'),
      mode: EarnMode,
      classes: EarnClassSwitches,
      ...number('updatedAtMs'),
    },
    { by_accountId: 'accountId' },
  ),
  meshForgeJobs: table(
    {
      ...text('jobId accountId name baseModel'),
      mode: ForgeJobMode,
      status: ForgeJobStatus,
      ...number('trainedTokens epochs'),
      ...nullable(text('manifestName adapterSha256 surgeryJobId')),
      ...jobEvents,
      ...number('createdAtMs updatedAtMs'),
    },
    { by_accountId: 'accountId', by_jobId: 'jobId' },
  ),
}
const ApiKey = docOf(tables.meshApiKeys)
const EarnPreferences = docOf(tables.meshEarnPreferences)
const ForgeJob = docOf(tables.meshForgeJobs)

/**
 * The shared answer for updating and revoking a key. `key` is always present but may be null, and
 * `code` has room for the cause.
 */
const KeyChanged = record({ ...flag('ok'), ...maybe(text('code')), key: orNull(ApiKey) })

/**
 * Creating a key leaves out the times of use and revocation, so a caller can't set them at the
 * start. With `rotateKeyId` it names an older key to replace, and `rotatedKeyId` is null in the
 * answer if none was. Creating a job takes the whole row instead, so fields such as
 * `adapterSha256` have to be sent as null when there is no value. In a job update that same field
 * may also be missing, which is distinct from null: one says nothing about it, the other gives
 * null as its value.
 */
export const mesh = group('mesh', {
  tables,
  functions: {
    getEarnPreferencesInternal: internalQuery(text('accountId'), orNull(EarnPreferences)),
    upsertEarnPreferencesInternal: internalMutation(tables.meshEarnPreferences.fields, EarnPreferences),
    listApiKeysByAccountInternal: internalQuery(text('accountId'), list(ApiKey)),
    getApiKeyByHashInternal: internalQuery(text('keyHashSha256'), orNull(ApiKey)),
    getApiKeyByIdInternal: internalQuery(text('keyId'), orNull(ApiKey)),
    createApiKeyInternal: internalMutation(
      { ...without(tables.meshApiKeys.fields, 'lastUsedAtMs revokedAtMs'), ...maybe(text('rotateKeyId')) },
      record({ ...flag('ok'), ...maybe(text('code')), ...nullable(text('rotatedKeyId')), key: orNull(ApiKey) }),
    ),
    updateApiKeyInternal: internalMutation(
      { ...text('accountId keyId'), ...maybe({ ...text('label'), minTier: MeshPrivacyTier }) },
      KeyChanged,
    ),
    revokeApiKeyInternal: internalMutation({ ...text('accountId keyId'), ...number('revokedAtMs') }, KeyChanged),
    touchApiKeyLastUsedInternal: internalMutation({ ...text('keyId'), ...number('lastUsedAtMs') }, record(flag('ok'))),
    listForgeJobsByAccountInternal: internalQuery(
      { ...text('accountId'), ...maybe({ status: ForgeJobStatus }) },
      list(ForgeJob),
    ),
    getForgeJobByIdInternal: internalQuery(text('jobId'), orNull(ForgeJob)),
    createForgeJobInternal: internalMutation(tables.meshForgeJobs.fields, ForgeJob),
    updateForgeJobInternal: internalMutation(
      {
        ...text('jobId accountId'),
        ...maybe({
          status: ForgeJobStatus,
          ...number('trainedTokens'),
          ...nullable(text('adapterSha256')),
          ...jobEvents,
        }),
        ...number('updatedAtMs'),
      },
      record({ ...flag('ok'), job: orNull(ForgeJob) }),
    ),
  },
})
