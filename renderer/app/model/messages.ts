import { type Tagged, tagged } from '#platform/page/index.ts'
import type { ChatInfoMessages } from './messages/chat-info.ts'
import type { ConversationMessages } from './messages/conversations.ts'
import type { EnvironmentMessages } from './messages/environments.ts'
import type { LocalModelMessages } from './messages/local-model.ts'
import type { LoginMessages } from './messages/login.ts'
import type { MeshMessages } from './messages/mesh.ts'
import type { PastTurnMessages } from './messages/past-turns.ts'
import type { ProjectMessages } from './messages/projects.ts'
import type { PromptMessages } from './messages/prompt.ts'
import type { ProviderMessages } from './messages/providers.ts'
import type { SessionMessages } from './messages/session.ts'
import type { SettingsMessages } from './messages/settings.ts'
import type { SidebarMessages } from './messages/sidebar.ts'
import type { SwarmMessages } from './messages/swarm.ts'
import type { TeamMessages } from './messages/teams.ts'
import type { UnsentMessages } from './messages/unsent.ts'
import type { VizMessages } from './messages/viz.ts'
import type { VoiceMessages } from './messages/voice.ts'
import type { WorkMessages } from './messages/work.ts'
import type { WorldwrightMessages } from './messages/worldwright.ts'

/** Every message of the page's program with its payload. Each table has its handlers in one file of `update/`. */
export interface AppMessages
  extends LoginMessages,
    ConversationMessages,
    SidebarMessages,
    PastTurnMessages,
    PromptMessages,
    SessionMessages,
    SettingsMessages,
    ProviderMessages,
    LocalModelMessages,
    WorkMessages,
    ChatInfoMessages,
    TeamMessages,
    ProjectMessages,
    EnvironmentMessages,
    SwarmMessages,
    UnsentMessages,
    MeshMessages,
    VoiceMessages,
    VizMessages,
    WorldwrightMessages {}

/** One of the messages, or one of those named. */
export type AppMsg<Tag extends keyof AppMessages = keyof AppMessages> = Tagged<AppMessages, Tag>

/** Makes them: `AppMsg.SelectedConversation({ id })`. */
export const AppMsg = tagged<AppMessages>()
