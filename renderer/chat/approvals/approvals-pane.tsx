/*
 * Shows the approvals drawer once an action scope can be made from the account and the active
 * project, and nothing before. Keyed by account, the drawer starts afresh when another account
 * signs in.
 */
import { AppMsg } from '../../app/model/messages.ts'
import { actionScopeOf } from '../../cloud/invoke-action.ts'
import type { AppPartProps } from '../shell/app-part.ts'
import { GovernanceApprovals } from './governance-approvals.tsx'

/** Beside the conversation: what agents may not do alone. */
export const ApprovalsPane = ({ model, onMessage }: AppPartProps) => {
  const scope = actionScopeOf(model.authAccountId, model.tp.activeProjectId)
  return (
    scope && (
      <GovernanceApprovals
        key={model.authAccountId}
        {...scope}
        onClosed={() => onMessage(AppMsg.ToggledApprovalsDrawer())}
      />
    )
  )
}
