/*
 * Lays down the tables for capabilities, grants, disclosure policies, vaults and credentials, and
 * the calls on them. Every function is internal, so pages have no call of their own here. A grant
 * ties a principal to a capability, a capability may point to a vault, and a credential belongs to
 * a vault by `vaultId`. Most writes take the table's fields less those that the caller does not
 * set. Answers are whole documents, except that credentials lose their secret in all calls but
 * `getVaultCredentialSecretInternal`.
 */
import { Schema } from 'effect'
import { GrantPurpose } from '../records/capability-grants.ts'
import { CapabilityStatus, DeclaredEffects } from '../records/tool-capabilities.ts'
import { docOf, group, internalMutation, internalQuery, refusal, table } from './define.ts'
import { flag, list, maybe, number, oneOf, only, orNull, record, text, texts, without } from './fields.ts'
import { metadata, OwnerScope, owner } from './owner.ts'

/** Tools that agents may call, who may call them, and the credentials that they work with. */

const PrincipalKind = oneOf('account team_role agent runtime')
/**
 * Vaults and their credentials share these states, so a state added for one is allowed for the
 * other too.
 */
const VaultStatus = oneOf('active archived')
const CapabilityProfile = oneOf('native executor plugin adapter service')
const CapabilityTransport = oneOf('subprocess acp http nostr_cj mcp')
const WriteApprovalPolicy = oneOf('never conditional always')
const ImplementationKind = oneOf('declarative_pipeline sandbox_script mcp_proxy acp_delegate')
const VaultAuthType = oneOf('mcp_oauth static_bearer environment_variable')
/**
 * These are the OAuth names for how a client proves itself at the token endpoint:
 * `client_secret_basic` sends the secret in the HTTP Basic header, `client_secret_post` sends it
 * in the request body, and `none` sends no secret.
 */
const TokenEndpointAuthType = oneOf('none client_secret_basic client_secret_post')
const NetworkingType = oneOf('limited unrestricted')

/**
 * The fields of an index stand in order, with time last where rows are read by time: `by_owner`
 * finds the rows of one owner by `updatedMs`. A grant must have `expiresAtMs`, while `revokedAtMs`
 * is optional and is absent from a grant as issued. `capabilityRevision` is optional too, so a
 * grant need not name one revision of its capability. Credentials carry the owner beside their
 * `vaultId`, so both have to agree with the vault.
 */
const tables = {
  capabilities: table(
    {
      ...text('capabilityId'),
      ...owner,
      ...maybe(text('projectId teamId')),
      ...text('name version'),
      ...number('revision'),
      profile: CapabilityProfile,
      transport: CapabilityTransport,
      ...maybe(text('endpoint connectionId vaultId')),
      ...text('summary inputSchemaJson'),
      ...maybe(text('outputSchemaJson')),
      declaredEffects: DeclaredEffects,
      ...texts('redactedFields'),
      writeApprovalPolicy: WriteApprovalPolicy,
      implementationKind: ImplementationKind,
      ...text('implementationSource'),
      ...maybe(text('evalCasesJson')),
      status: CapabilityStatus,
      ...maybe(text('activeGrantId')),
      ...text('createdByAccountId'),
      ...number('createdMs updatedMs'),
    },
    {
      by_capabilityId: 'capabilityId',
      by_owner: 'ownerScope ownerId updatedMs',
      by_project: 'projectId updatedMs',
      by_team: 'teamId updatedMs',
      by_status: 'status updatedMs',
    },
  ),
  capabilityGrants: table(
    {
      ...text('grantId issuerAccountId'),
      scope: OwnerScope,
      ...text('scopeId'),
      principalKind: PrincipalKind,
      ...text('principalId capabilityId'),
      ...maybe(number('capabilityRevision')),
      purpose: GrantPurpose,
      effects: DeclaredEffects,
      ...maybe(text('basisEvalRunId')),
      ...number('expiresAtMs'),
      ...maybe(number('revokedAtMs')),
      ...number('createdMs'),
    },
    {
      by_grantId: 'grantId',
      by_scope_principal: 'scope scopeId principalKind principalId',
      by_capability: 'capabilityId createdMs',
      by_issuer: 'issuerAccountId createdMs',
    },
  ),
  disclosurePolicies: table(
    {
      ...text('policyId'),
      scope: OwnerScope,
      ...text('scopeId issuerAccountId'),
      ...number('revision'),
      ...text('rulesJson observerGrantsJson'),
      ...flag('requireSignoffForExternal'),
      ...number('updatedMs'),
    },
    { by_policyId: 'policyId', by_scope: 'scope scopeId' },
  ),
  vaults: table(
    {
      ...text('vaultId'),
      ...owner,
      ...maybe(text('teamId projectId')),
      ...text('name'),
      ...maybe(text('description')),
      ...number('credentialCount'),
      status: VaultStatus,
      ...metadata,
      ...text('createdByAccountId'),
      ...number('createdMs updatedMs'),
      ...maybe(number('archivedMs')),
    },
    {
      by_vaultId: 'vaultId',
      by_owner: 'ownerScope ownerId updatedMs',
      by_project: 'projectId updatedMs',
      by_team: 'teamId updatedMs',
    },
  ),
  /** The secret goes only to `allowedHosts`, unless its networking is unrestricted. */
  vaultCredentials: table(
    {
      ...text('credentialId vaultId'),
      ...owner,
      ...text('displayName'),
      authType: VaultAuthType,
      ...maybe({
        ...text('mcpServerUrl secretName tokenEndpoint clientId'),
        tokenEndpointAuthType: TokenEndpointAuthType,
      }),
      networkingType: NetworkingType,
      ...texts('allowedHosts'),
      ...flag('injectHeader injectBody'),
      ...text('secretEnc keyVersion'),
      ...maybe(number('expiresAtMs')),
      status: VaultStatus,
      ...maybe(number('lastValidatedMs')),
      ...number('createdMs updatedMs'),
      ...maybe(number('archivedMs')),
    },
    {
      by_credentialId: 'credentialId',
      by_vault_status: 'vaultId status createdMs',
      by_vault_mcpUrl: 'vaultId mcpServerUrl',
      by_vault_secretName: 'vaultId secretName',
    },
  ),
}
const Capability = docOf(tables.capabilities)
const Grant = docOf(tables.capabilityGrants)
const Policy = docOf(tables.disclosurePolicies)
const Vault = docOf(tables.vaults)
/**
 * `secretEnc` is dropped but `keyVersion` stays, so listings still carry the version without the
 * secret. A new secret field in the table would have to be named here too, or it would go out with
 * every listing.
 */
const VaultCredential = record(without(tables.vaultCredentials.fields, 'secretEnc'))

/**
 * The pair follows the index `by_scope`, through which a disclosure policy is found. It also opens
 * `by_scope_principal`, for which `listGrantsByScopePrincipalInternal` adds the kind and id of the
 * principal.
 */
const scope = { scope: OwnerScope, ...text('scopeId') }

/**
 * What a caller does not set is left out of the inputs: the revision of a capability or policy,
 * the status and `credentialCount` of a vault, the owner and status of a credential. `nowMs` comes
 * in with these writes instead of the stored times. Issuing a grant differs: the caller gives
 * `createdMs` itself, but no `revokedAtMs`, so revoking takes a second call. The two `duplicate_`
 * refusals concern the values that `by_vault_mcpUrl` and `by_vault_secretName` look up within one
 * vault. Archive and revoke calls may answer null, so callers must handle that.
 */
export const capabilitiesAndVaults = group('capabilitiesAndVaults', {
  tables,
  functions: {
    upsertCapabilityInternal: internalMutation(
      {
        ...without(tables.capabilities.fields, 'revision createdByAccountId createdMs updatedMs'),
        ...text('actorAccountId'),
        ...number('nowMs'),
      },
      Capability,
    ),
    listCapabilitiesByOwnerInternal: internalQuery(owner, list(Capability)),
    issueCapabilityGrantInternal: internalMutation(without(tables.capabilityGrants.fields, 'revokedAtMs'), Grant),
    revokeCapabilityGrantInternal: internalMutation({ ...text('grantId'), ...number('revokedAtMs') }, orNull(Grant)),
    listGrantsByScopePrincipalInternal: internalQuery(
      { ...scope, principalKind: PrincipalKind, ...text('principalId') },
      list(Grant),
    ),
    upsertDisclosurePolicyInternal: internalMutation(
      { ...without(tables.disclosurePolicies.fields, 'revision updatedMs'), ...number('nowMs') },
      Policy,
    ),
    getDisclosurePolicyInternal: internalQuery(scope, orNull(Policy)),
    upsertVaultInternal: internalMutation(
      {
        ...only(tables.vaults.fields, 'vaultId ownerScope ownerId teamId projectId name description metadata'),
        ...text('actorAccountId'),
        ...number('nowMs'),
      },
      Vault,
    ),
    archiveVaultInternal: internalMutation({ ...text('vaultId'), ...number('nowMs') }, orNull(Vault)),
    listVaultsByOwnerInternal: internalQuery({ ...owner, ...maybe(flag('includeArchived')) }, list(Vault)),
    upsertVaultCredentialInternal: internalMutation(
      {
        ...without(
          tables.vaultCredentials.fields,
          'ownerScope ownerId status lastValidatedMs createdMs updatedMs archivedMs',
        ),
        ...number('nowMs'),
      },
      VaultCredential,
      refusal('VaultConstraintError', {
        code: Schema.Literals([
          'vault_not_found',
          'vault_archived',
          'vault_credential_limit_exceeded',
          'duplicate_mcp_server_url',
          'duplicate_secret_name',
        ]),
        ...text('reason'),
      }),
    ),
    listVaultCredentialsMetadataInternal: internalQuery(
      { ...text('vaultId'), ...maybe(flag('includeArchived')) },
      list(VaultCredential),
    ),
    getVaultCredentialSecretInternal: internalQuery(text('credentialId'), orNull(docOf(tables.vaultCredentials))),
    archiveVaultCredentialInternal: internalMutation(
      { ...text('credentialId'), ...number('nowMs') },
      orNull(VaultCredential),
    ),
  },
})
