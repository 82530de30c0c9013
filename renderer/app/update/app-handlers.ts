import { mergeHandlers } from '#platform/page/index.ts'
import { chatInfoHandlers } from './chat-info.ts'
import { conversationHandlers } from './conversations.ts'
import { environmentHandlers } from './environments.ts'
import { localModelHandlers } from './local-model.ts'
import { loginHandlers } from './login.ts'
import { meshHandlers } from './mesh.ts'
import { pastTurnHandlers } from './past-turns.ts'
import { projectHandlers } from './projects.ts'
import { promptHandlers } from './prompt.ts'
import { providerHandlers } from './providers.ts'
import { sessionHandlers } from './session.ts'
import { settingsHandlers } from './settings.ts'
import { sidebarHandlers } from './sidebar.ts'
import { swarmHandlers } from './swarm.ts'
import { teamHandlers } from './teams.ts'
import { unsentHandlers } from './unsent.ts'
import { vizHandlers } from './viz.ts'
import { voiceHandlers } from './voice.ts'
import { workHandlers } from './work.ts'
import { worldwrightHandlers } from './worldwright.ts'

/** What each message of the page's program does. */
export const appHandlers = mergeHandlers(
  chatInfoHandlers,
  conversationHandlers,
  environmentHandlers,
  localModelHandlers,
  loginHandlers,
  meshHandlers,
  pastTurnHandlers,
  projectHandlers,
  promptHandlers,
  providerHandlers,
  sessionHandlers,
  settingsHandlers,
  sidebarHandlers,
  swarmHandlers,
  teamHandlers,
  unsentHandlers,
  vizHandlers,
  voiceHandlers,
  workHandlers,
  worldwrightHandlers,
)
