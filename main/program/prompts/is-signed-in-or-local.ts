import { shouldBypassCloudAuthForSubmit } from '#shared/models/model-selection.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'

/** Whether a person may use the workspace now: with an account, without the cloud, or with a model that needs neither. */
export const isSignedInOrLocal = ({ authVerified, localOnlyMode, prefs }: DesktopRuntime): boolean =>
  authVerified || localOnlyMode || shouldBypassCloudAuthForSubmit(prefs.selectedModel)
