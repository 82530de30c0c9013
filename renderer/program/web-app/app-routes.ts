/*
 * Names the addresses of the web application and sorts the resulting routes into groups. The type
 * of a route is derived from the table, so a group that lists a tag the table lacks doesn't
 * compile. Chat, workspace and mesh routes are listed by tag, while settings and gallery routes
 * are known by how their tag begins, so the name given to a new route can decide its group.
 */
import { type RouteOf, routes } from '#platform/page/index.ts'

/** The addresses of the web application. */
export const site = routes({
  Home: '/',
  PublicProjectsIndex: '/p',
  PublicTeam: '/p/:teamSlug',
  PublicProject: '/p/:teamSlug/:projectSlug',
  VantrelPublicTeam: '/vantrel',
  VantrelPublicProject: '/vantrel/:projectSlug',
  Mirel: '/mirel',
  MirelSession: '/mirel/:sessionToken',
  Login: '/login?next&return_to&error',
  Claim: '/claim',
  Activate: '/activate?code&team',
  ChatIndex: '/chat',
  Conversation: '/chat/:id',
  LegacyConversation: '/c/:id',
  Projects: '/projects',
  ProjectWorkspace: '/projects/:id',
  Inbox: '/inbox',
  Teams: '/teams',
  TeamDocs: '/teams/:teamId/docs',
  TeamDoc: '/teams/:teamId/docs/:docId',
  Environments: '/environments',
  Mesh: '/mesh',
  MeshTab: '/mesh/:tab',
  Settings: '/settings',
  SettingsAccounts: '/settings/accounts',
  SettingsNotifications: '/settings/notifications',
  SettingsVoice: '/settings/voice',
  SettingsUsage: '/settings/usage',
  SettingsKeybindings: '/settings/keybindings',
  SettingsDiagnostics: '/settings/diagnostics',
  SettingsCatchAll: '/settings/*',
  Ui: '/ui',
  UiSidebar: '/ui/sidebar',
  UiComposer: '/ui/composer',
  UiDesktopKit: '/ui/desktop-kit',
  UiMultiplayer: '/ui/multiplayer',
  UiOxbrim: '/ui/oxbrim',
  Library: '/library',
  LibraryGroup: '/library/:group',
  LibraryComponent: '/library/:group/:component',
  LibraryStory: '/library/:group/:component/:story',
  NotFound: '/*',
})

export type AppRoute = RouteOf<typeof site>

type Tag = AppRoute['_tag']

/**
 * The set is built once for each group, and the function given back only looks the tag up.
 */
const family = (...tags: readonly Tag[]) => {
  const members = new Set(tags)
  return ({ _tag }: AppRoute): boolean => members.has(_tag)
}

export const isChatRoute = family('ChatIndex', 'Conversation', 'LegacyConversation')

/**
 * A new workspace page has to be added here by hand, or `isAppRoute` is false for it.
 */
const isWorkspaceRoute = family(
  ...(['Projects', 'ProjectWorkspace', 'Inbox', 'Teams', 'TeamDocs', 'TeamDoc', 'Environments'] as const),
)

/**
 * Goes by the tag and not by the path, so `SettingsCatchAll` is included and an unknown address
 * below `/settings/` still counts as settings.
 */
const isSettingsRoute = ({ _tag }: AppRoute) => _tag.startsWith('Settings')

/** What a person sees who is signed in. */
export const isAppRoute = (route: AppRoute): boolean =>
  isChatRoute(route) || isSettingsRoute(route) || isWorkspaceRoute(route)

/** Pages that show the parts the others are made of. */
export const isUiGalleryRoute = ({ _tag }: AppRoute): boolean => /^(?:Ui|Library)/.test(_tag)

/**
 * Kept apart from `isAppRoute`, which is false for both of these.
 */
export const isMeshRoute = family('Mesh', 'MeshTab')

/** The team that the address names. */
export const routeTeamId = (route: AppRoute): string | undefined => ('teamId' in route ? route.teamId : undefined)
