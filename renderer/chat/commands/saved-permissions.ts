/*
 * Reads the saved permissions from the host and takes single ones back. Both commands answer in
 * the same shape, and a removal passes on the list from its own reply.
 */
import { Effect } from 'effect'
import { command } from '#platform/page/index.ts'
import type { SavedPermission } from '#shared/ipc/calls/permissions.ts'
import { askHost } from '../../host-bridge/ask-host.ts'

export interface SavedPermissionsAnswer {
  /** Left out when the host doesn't tell. */
  readonly permissions?: readonly SavedPermission[]
  /**
   * Empty means success. A failed removal has words even when the host's error is empty.
   */
  readonly error: string
}

export const LoadSavedPermissions = command<void, SavedPermissionsAnswer>('settings/LoadSavedPermissions', () =>
  Effect.map(askHost('ideSavedPermissions'), ({ permissions }) => ({ permissions, error: '' })),
)

export const RemoveSavedPermission = command<{ id: string }, SavedPermissionsAnswer>(
  'settings/RemoveSavedPermission',
  ({ id }) =>
    Effect.map(askHost('ideRemovePermission', { id }), ({ ok, permissions, error }) => ({
      permissions,
      error: ok ? '' : error || 'This permission could not be taken back.',
    })),
  { mode: 'queue' },
)
