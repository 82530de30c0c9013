import { PermissionMode } from '#shared/contracts/agent-runtime.ts'
import { flag, list, maybe, oneOf, record, text } from './fields.ts'

/** Who may see a conversation, where and by what its turns run, and what it waits for. */

export const ConversationAccess = oneOf('private people team')
export const ThreadEffort = oneOf('low medium high max')
export const ExecutionTarget = oneOf('cloud desktop')
export const TriageState = oneOf('waiting_on_user ready_for_review working idle resolved')
export const HarnessKind = oneOf('vx-worker claude-code codex-app-server gemini-acp antigravity-acp acp')

export const ProviderCapabilities = record({
  ...flag('nativeFork nativeRollback midTurnSteer planCard'),
  permissionModes: list(PermissionMode),
  ...flag('supportsCloud supportsLocal'),
})

export const RepoRef = record({ ...text('slug'), ...maybe(text('ref dir')) })
