/*
 * Declares outside connections, the places they are mounted, the files synced through them and
 * each project's choice about team mounts. The chain runs from connection to mount to synced file,
 * each row naming the one before it by id. Removal follows the same chain: revoking a connection
 * reports how many mounts it disabled, and deleting a mount reports how many synced files it
 * purged. All of the calls are internal, and none declares a typed refusal.
 */
import { docOf, group, internalMutation, internalQuery, table } from './define.ts'
import { flag, list, maybe, number, oneOf, orNull, record, text, texts, without } from './fields.ts'
import { OwnerScope, owner } from './owner.ts'

/** Connections with outside services, where they are used, and the files that came over them. */

const ConnectorVisibility = oneOf('private team public')
/**
 * Kept on the mount and not on the connection, so one connection can be mounted in two places with
 * different rights.
 */
const ConnectorAccessMode = oneOf('read_only approval_gated_write read_write')
/**
 * Optional on a mount, so a missing status is possible besides `idle`, and readers have to handle
 * both.
 */
const ConnectorSyncStatus = oneOf('idle syncing synced error')
const ConnectionAuthKind = oneOf('oauth2_pkce bearer service_account')
const ConnectionStatus = oneOf('connected pending expired revoked error')

/**
 * `syncKey`, `connectionId` and `mountId` each have an index of their own for direct lookup, while
 * lists go by owner, target or mount with the time last. `tokenEnc` needs the `keyVersion` beside
 * it, so the two have to be written together. Synced files carry a `deleted` flag, so a row can
 * outlive the file it describes, and readers have to look at the flag.
 */
const tables = {
  oauthConnections: table(
    {
      ...text('connectionId'),
      ...owner,
      ...text('createdByAccountId provider'),
      authKind: ConnectionAuthKind,
      ...text('displayName accountLabel'),
      ...maybe(text('externalAccountId')),
      ...texts('grantedScopes'),
      status: ConnectionStatus,
      ...text('tokenEnc keyVersion'),
      ...maybe({ ...number('expiresAtMs'), ...text('lastError') }),
      ...number('connectedMs updatedMs'),
    },
    {
      by_connectionId: 'connectionId',
      by_owner: 'ownerScope ownerId updatedMs',
      by_owner_provider: 'ownerScope ownerId provider',
      by_creator: 'createdByAccountId updatedMs',
    },
  ),
  connectorMounts: table(
    {
      ...text('mountId'),
      targetScope: OwnerScope,
      ...text('targetId connectionId provider alias displayName'),
      visibility: ConnectorVisibility,
      accessMode: ConnectorAccessMode,
      ...flag('enabled'),
      ...text('resourceFilterJson'),
      ...maybe({
        ...text('syncCursor'),
        syncStatus: ConnectorSyncStatus,
        ...number('lastSyncedMs syncedFileCount'),
        ...text('syncError'),
      }),
      ...text('createdByAccountId'),
      ...number('createdMs updatedMs'),
    },
    {
      by_mountId: 'mountId',
      by_target: 'targetScope targetId updatedMs',
      by_connectionId: 'connectionId',
      by_target_alias: 'targetScope targetId alias',
      by_target_visibility: 'targetScope targetId visibility',
    },
  ),
  connectorSyncedFiles: table(
    {
      ...text('syncKey mountId externalFileId'),
      ...maybe(text('parentExternalId')),
      ...text('name relativePath mimeType'),
      ...maybe({ ...number('sizeBytes'), ...text('modifiedTime md5Checksum webViewLink') }),
      ...flag('isFolder'),
      ...maybe(text('contentPreview')),
      ...flag('deleted'),
      ...number('syncedMs'),
    },
    { by_syncKey: 'syncKey', by_mount: 'mountId syncedMs', by_mount_file: 'mountId externalFileId' },
  ),
  /** Whether a project uses what its team has mounted. */
  projectConnectorOverrides: table(
    { ...text('projectId teamMountId'), ...flag('enabled'), ...text('updatedByAccountId'), ...number('updatedMs') },
    { by_project: 'projectId', by_project_mount: 'projectId teamMountId' },
  ),
}
/**
 * Carries `tokenEnc` and `keyVersion` along with the rest of the row, so pick out fields before
 * passing a connection on to a client.
 */
const Connection = docOf(tables.oauthConnections)
/**
 * Holds only the `connectionId` and no token; code that has to call the service goes on to
 * `getConnectionInternal`.
 */
const Mount = docOf(tables.connectorMounts)
/**
 * Without a row for a project and a team mount, the project has made no choice of its own, which
 * differs from a row with `enabled` set to false.
 */
const Override = docOf(tables.projectConnectorOverrides)

/**
 * The upserts for connections, mounts and overrides take the full table fields, so the caller
 * supplies ids and timestamps, including `connectedMs` or `createdMs` for an existing row. A file
 * batch names its `mountId` once, and the files can't name another: three files for one mount are
 * one call, three files for two mounts are two.
 */
export const scopedConnectors = group('scopedConnectors', {
  tables,
  functions: {
    getConnectionInternal: internalQuery(text('connectionId'), orNull(Connection)),
    listConnectionsByOwnerInternal: internalQuery(owner, list(Connection)),
    upsertConnectionInternal: internalMutation(tables.oauthConnections.fields, Connection),
    revokeConnectionCascadeInternal: internalMutation(
      { ...text('connectionId'), ...number('updatedMs') },
      record({ ...flag('revoked'), ...number('disabledMountCount') }),
    ),
    getMountInternal: internalQuery(text('mountId'), orNull(Mount)),
    listMountsByTargetInternal: internalQuery({ targetScope: OwnerScope, ...text('targetId') }, list(Mount)),
    listMountsByConnectionInternal: internalQuery(text('connectionId'), list(Mount)),
    upsertMountInternal: internalMutation(tables.connectorMounts.fields, Mount),
    deleteMountInternal: internalMutation(
      text('mountId'),
      record({ ...flag('deleted'), ...number('purgedSyncedFiles') }),
    ),
    listProjectOverridesInternal: internalQuery(text('projectId'), list(Override)),
    upsertProjectOverrideInternal: internalMutation(tables.projectConnectorOverrides.fields, Override),
    listSyncedFilesByMountInternal: internalQuery(text('mountId'), list(docOf(tables.connectorSyncedFiles))),
    upsertSyncedFilesBatchInternal: internalMutation(
      { ...text('mountId'), files: list(record(without(tables.connectorSyncedFiles.fields, 'syncKey mountId'))) },
      record(number('upsertedCount')),
    ),
  },
})
