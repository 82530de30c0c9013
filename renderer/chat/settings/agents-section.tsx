import { SettingsSection } from '../../ui/controls/rows/settings-section.tsx'
import type { AppPartProps } from '../shell/app-part.ts'
import { AntigravitySection } from './antigravity-section.tsx'
import { ClaudeSection } from './claude-section.tsx'

/** Other agents that Agent Tavik can hand a task to. They run beside the desktop program. */
export const AgentsSection = ({ model, desktop, onMessage }: AppPartProps) => {
  const { claudeDelegateStatus: claude } = model
  if (!claude || !desktop) return null
  return (
    <SettingsSection
      title="Coding agents"
      rows={[
        <ClaudeSection key="claude" model={model} status={claude} onMessage={onMessage} />,
        <AntigravitySection
          key="antigravity"
          openIds={model.settingsAdvancedOpen}
          onToggled={({ message }) => onMessage(message)}
        />,
      ]}
    />
  )
}
