import type { ClaudeDelegateStatus } from '#shared/contracts/status.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import type { ClaudePermissionMode } from '../../app/model/providers.ts'
import { Alert } from '../../ui/controls/alert.tsx'
import { Input } from '../../ui/controls/input.tsx'
import { SegmentedControl } from '../../ui/controls/segmented-control.tsx'
import { SwitchControl } from '../../ui/controls/switch-control.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import type { StatusRingProps } from '../../ui/primitives/status-ring.tsx'
import { SettingsField, SettingsFold } from './settings-fold.tsx'

export interface ClaudeSectionProps {
  readonly model: AppModel
  readonly status: ClaudeDelegateStatus
  readonly onMessage: (message: AppMsg) => void
}
