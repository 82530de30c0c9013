import { Layer } from 'effect'
import { accountCommands } from './account.ts'
import { conversationCommands } from './conversations.ts'
import { pageCommands } from './page.ts'
import { providerCommands } from './providers.ts'
import { settingsCommands } from './settings.ts'
import { turnCommands } from './turns.ts'
import { workCommands } from './work.ts'

/** The work of every command of the page's program. */
export const appCommands = Layer.mergeAll(
  accountCommands,
  conversationCommands,
  pageCommands,
  providerCommands,
  settingsCommands,
  turnCommands,
  workCommands,
)
