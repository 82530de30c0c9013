/*
 * Lays out the side panel of a chat as a fixed sequence of sections and hands each its share of
 * the props. It keeps no state of its own: which lists are unfolded and which file is open comes
 * in from the owner, and clicks go back out through the callbacks. Scope, context and title bar
 * appear if their props are given; work, outputs and connectors are rendered in any case and get
 * empty lists where nothing was passed.
 */
import type { ComponentChildren } from 'preact'
import { Icon } from '../../ui/icons/icon.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { ActiveWorkSection, type ChatInfoWorkItem } from './active-work-section.tsx'
import type { ChatInfoPreviewProps } from './chat-info-preview.tsx'
import { ConnectorsSection, type ConnectorsSectionProps } from './connectors-section.tsx'
import { type ChatInfoContext, ContextSection } from './context-section.tsx'
import { type ChatInfoChanges, type ChatInfoFile, OutputsSection } from './outputs-section.tsx'
import { type ChatInfoScope, ScopeSection } from './scope-section.tsx'
import './chat-info.css'

/**
 * Every prop is optional, so a caller can start with an empty panel and add parts as their data
 * arrives.
 */
export interface ChatInfoSidebarProps {
  readonly scope?: ChatInfoScope
  readonly context?: ChatInfoContext
  readonly activeWork?: readonly ChatInfoWorkItem[]
  readonly files?: readonly ChatInfoFile[]
  /** Otherwise only the first few are listed. */
  readonly filesExpanded?: boolean
  readonly changes?: ChatInfoChanges
  /** The file that is open. */
  readonly preview?: ChatInfoPreviewProps
  /**
   * The type is taken from the section itself, so each entry may carry its own `onSelect`.
   */
  readonly connectors?: ConnectorsSectionProps['connectors']
  /**
   * If left undefined, the default of `ConnectorsSection` applies and the list is open.
   */
  readonly connectorsOpen?: boolean
  /** Further sections, below the others. */
  readonly extraSections?: ComponentChildren
  readonly ariaLabel?: string
  readonly testId?: string
  readonly className?: string
  readonly onToggleFilesExpanded?: () => void
  readonly onToggleConnectors?: () => void
  /**
   * Without it and without connectors, the connectors section renders nothing, heading included.
   */
  readonly onConnectTools?: () => void
  /** Gives the panel a title bar with a button that closes it. */
  readonly onClose?: () => void
}

/** What belongs to a conversation: where it runs, what works for it, and the files that came of it. */
export const ChatInfoSidebar = (props: ChatInfoSidebarProps) => {
  // These defaults step in for undefined but not for null, so the lists must be arrays or absent.
  const { scope, context, activeWork = [], files = [], preview, connectors = [], className, onClose } = props
  return (
    <aside
      class={className ? `vx-chat-info-sidebar ${className}` : 'vx-chat-info-sidebar'}
      aria-label={props.ariaLabel ?? 'Chat info'}
      data-slot="chat-info-sidebar"
      data-preview-open={preview ? 'true' : undefined}
      data-testid={props.testId ?? 'chat-info-sidebar'}
    >
      {onClose && <TitleBar onClose={onClose} />}
      {scope && <ScopeSection scope={scope} />}
      {context && <ContextSection context={context} />}
      <ActiveWorkSection items={activeWork} />
      <OutputsSection
        files={files}
        filesExpanded={props.filesExpanded}
        changes={props.changes}
        preview={preview}
        onToggleFilesExpanded={props.onToggleFilesExpanded}
      />
      <ConnectorsSection
        connectors={connectors}
        open={props.connectorsOpen}
        onToggle={props.onToggleConnectors}
        onConnectTools={props.onConnectTools}
      />
      {props.extraSections}
    </aside>
  )
}

/**
 * The button shows just an icon, so `aria-label` gives it a name for screen readers.
 */
const TitleBar = ({ onClose }: { onClose: () => void }) => (
  <header class="vx-info-title">
    Chat info
    <Button
      color="secondary"
      variant="ghost"
      size="sm"
      uniform
      testId="chat-info-close-btn"
      attrs={{ 'aria-label': 'Close chat info' }}
      onClick={onClose}
    >
      <Icon name="x" />
    </Button>
  </header>
)
