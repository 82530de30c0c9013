/*
 * Shows where a conversation runs, as one row each for project, host, folder, repository and
 * branch. Texts are trimmed before anything is decided, so a blank one leaves out its row just as
 * a missing one does, and with no row left the section isn't drawn.
 */
import { fileNameOf } from '../../base/file-names.ts'
import { Row, RowList } from '../../ui/controls/rows/row.tsx'
import { Icon } from '../../ui/icons/icon.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { InfoSection } from './info-section.tsx'

/** Where a conversation runs. Blank texts count as missing. */
export interface ChatInfoScope {
  readonly projectName?: string | null
  readonly folderPath?: string | null
  readonly repoSlug?: string | null
  /** Or why git doesn't name it. */
  readonly branchName?: string | null
  /** Names the machine; without it, the environment does. */
  readonly hostLabel?: string | null
  readonly environmentName?: string | null
  /**
   * Drawn inside the host's row, so it's not seen without a host.
   */
  readonly statusLabel?: string | null
  /**
   * Only "desktop" gets the terminal icon; a missing target looks like the cloud.
   */
  readonly executionTarget?: 'desktop' | 'cloud'
  readonly onOpenProject?: () => void
  readonly onOpenEnvironmentSettings?: () => void
}

export const ScopeSection = ({ scope }: { scope: ChatInfoScope }) => {
  // The settings open from one of two places. With a folder, its row is the button and shows a
  // chevron; without one, the host's row gets the gear.
  const { executionTarget, onOpenProject, onOpenEnvironmentSettings: onOpenSettings } = scope
  const project = scope.projectName?.trim()
  const folder = scope.folderPath?.trim()
  const repo = scope.repoSlug?.trim()
  const branch = scope.branchName?.trim()
  // Uses || because trimming can leave an empty string, which ?? would keep: "  " with the
  // environment "Default" gives "Default".
  const host = scope.hostLabel?.trim() || scope.environmentName?.trim()
  const status = scope.statusLabel?.trim()
  // The status is left out of this check, as it can't stand without a host.
  if (!project && !folder && !repo && !branch && !host) return null
  return (
    <InfoSection title="Scope" testId="right-sidebar-environment">
      <RowList label="Scope" dividers={false}>
        {project && (
          <Row
            icon="layers"
            title={project}
            mainTestId={onOpenProject ? 'right-sidebar-project-btn' : 'right-sidebar-project-row'}
            onSelect={onOpenProject}
          />
        )}
        {host && (
          <Row
            icon={executionTarget === 'desktop' ? 'terminal' : 'cloud'}
            title={host}
            control={
              <>
                {status && <span data-testid="right-sidebar-env-status">{status}</span>}
                {onOpenSettings && !folder && <SettingsButton onClick={onOpenSettings} />}
              </>
            }
          />
        )}
        {folder && (
          <Row
            icon="folder"
            title={fileNameOf(folder) || folder}
            attrs={{ title: onOpenSettings ? `Change folder (${folder})` : folder }}
            control={onOpenSettings && <Icon name="chevron-right" size={14} />}
            mainTestId="right-sidebar-folder-row"
            onSelect={onOpenSettings}
          />
        )}
        {repo && <Row icon="folder" title={repo} testId="right-sidebar-repo-row" />}
        {branch && (
          <Row icon="git-branch" title={branch} className="vx-info-branch" testId="right-sidebar-branch-row" />
        )}
      </RowList>
    </InfoSection>
  )
}

/**
 * Has only an icon, so aria-label gives it a name for screen readers, and title a tooltip.
 */
const SettingsButton = ({ onClick }: { onClick: () => void }) => (
  <Button
    color="secondary"
    variant="ghost"
    size="2xs"
    uniform
    testId="right-sidebar-env-settings-btn"
    attrs={{ 'aria-label': 'Environment settings', title: 'Environment settings' }}
    onClick={onClick}
  >
    <Icon name="settings" />
  </Button>
)
