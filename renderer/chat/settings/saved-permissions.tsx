/*
 * Loads the permissions that were given for good, lists them, and takes one back on request. Began
 * starts the loading, and Removed marks a row and starts the removal. Both commands answer with
 * Loaded, so a single handler takes in the list, the error and the end of the waiting. For the
 * view, wordsOf turns each permission into the title and subtitle of its row.
 */
import { component, once, set, tagged } from '#platform/page/index.ts'
import type { SavedPermission } from '#shared/ipc/calls/permissions.ts'
import { showHidden } from '../../base/hidden-characters.ts'
import { Alert } from '../../ui/controls/alert.tsx'
import { Row, RowList } from '../../ui/controls/rows/row.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { toolUse } from '../cards/wanted-call.ts'
import {
  LoadSavedPermissions,
  RemoveSavedPermission,
  type SavedPermissionsAnswer,
} from '../commands/saved-permissions.ts'

interface SavedPermissionsShape {
  props: {}
  model: {
    /**
     * Stays as it was when an answer brings no list, so a failed removal doesn't empty the page.
     */
    readonly permissions: readonly SavedPermission[]
    /** The one that is being taken back. */
    readonly removingId: string
    /**
     * Shown below the list, not in place of it. Empty means that there is nothing to report.
     */
    readonly error: string
  }
  messages: {
    Began: {}
    Loaded: SavedPermissionsAnswer
    Removed: { id: string }
  }
  events: {}
}
const Msg = tagged<SavedPermissionsShape['messages']>()

/** What the person has allowed for good, and may take back. */
export const SavedPermissions = component<SavedPermissionsShape>('SavedPermissions', {
  init: () => ({ permissions: [], removingId: '', error: '' }),
  // The key names this subscription. Began comes from here and not from init, which only returns
  // the empty model.
  subscriptions: () => [once('settings/FirstSavedPermissions', Msg.Began())],
  update: {
    Began: (model) => [model, LoadSavedPermissions().as(Msg.Loaded)],
    // The default keeps the present list if the answer has none. removingId is cleared on success
    // and failure alike; otherwise all the buttons would stay disabled after an error.
    Loaded: (model, { permissions = model.permissions, error }) => set(model, { permissions, error, removingId: '' }),
    // The id is set before the answer is there: its button shows the loading, and every button is
    // disabled, so one removal runs at a time.
    Removed: (model, { id }) => [set(model, { removingId: id }), RemoveSavedPermission({ id }).as(Msg.Loaded)],
  },
  view: ({ model: { error, permissions, removingId }, send }) => (
    <>
      {permissions.length > 0 && (
        <RowList label="Always allowed">
          {permissions.map(wordsOf).map(({ id, action, title, subtitle }) => (
            <Row
              key={id}
              size="settings"
              className={action === 'shell' ? 'vx-settings-command' : undefined}
              title={title}
              subtitle={subtitle}
              testId="app-saved-permission"
              control={
                <Button
                  color="secondary"
                  variant="outline"
                  size="sm"
                  loading={id === removingId}
                  disabled={removingId !== ''}
                  attrs={{ 'aria-label': `Ask again for ${title}` }}
                  onClick={() => send(Msg.Removed({ id }))}
                >
                  Ask again
                </Button>
              }
            />
          ))}
        </RowList>
      )}
      {error && <Alert color="danger" description={error} />}
    </>
  ),
})

function wordsOf({ id, action, resource }: SavedPermission) {
  // A known tool is named by its use, and its resource isn't shown. The other actions have the
  // resource as their title.
  const use = toolUse(action)
  if (use) return { id, action, title: use, subtitle: 'Always allowed' }
  // An action without an entry keeps its own name with spaces: "some_tool" becomes "some tool ·
  // always allowed", while "read" becomes "Read · always allowed".
  const subtitle = `${actions[action] ?? action.replaceAll('_', ' ')} · always allowed`
  return { id, action, title: showHidden(resource), subtitle }
}

/**
 * Stands below the component that needs it, which works because wordsOf reads it while rendering,
 * after the module has run.
 */
const actions: Readonly<Record<string, string>> = {
  external_directory: 'Work in this folder',
  shell: 'Run this command',
  read: 'Read',
  edit: 'Change',
  write: 'Write',
  patch: 'Change',
  webfetch: 'Open pages of this site',
  websearch: 'Search the web',
}
