import { SettingsSection } from '../../ui/controls/rows/settings-section.tsx'
import type { AppPartProps } from '../app-part.ts'
import { ClaudeSection } from './claude-section.tsx'

/** Other agents that Agent Tavik can hand a task to. */
export const AgentsSection = ({ model, onMessage }: AppPartProps) => {
  const { claudeDelegateStatus: claude } = model
  if (!claude) return null
  return (
    <SettingsSection
      title="Coding agents"
      rows={<ClaudeSection model={model} status={claude} onMessage={onMessage} />}
    />
  )
}
