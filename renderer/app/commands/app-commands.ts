import { Layer } from 'effect'
import { accountCommands } from './account.ts'
import { chatInfoCommands } from './chat-info.ts'
import { conversationCommands } from './conversations.ts'
import { environmentCommands } from './environments.ts'
import { pageCommands } from './page.ts'
import { pastTurnCommands } from './past-turns.ts'
import { providerCommands } from './providers.ts'
import { settingsCommands } from './settings.ts'
import { teamCommands } from './teams.ts'
import { turnCommands } from './turns.ts'
import { unsentCommands } from './unsent-commands.ts'
import { workCommands } from './work.ts'

/** The work of every command of the page's program. */
export const appCommands = Layer.mergeAll(
  accountCommands,
  chatInfoCommands,
  conversationCommands,
  environmentCommands,
  pageCommands,
  pastTurnCommands,
  providerCommands,
  settingsCommands,
  teamCommands,
  turnCommands,
  unsentCommands,
  workCommands,
)
