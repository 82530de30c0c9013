/*
 * Turns a notice, which is plain data, into the props of a ComposerBanner. A notice names the
 * messages to send instead of holding callbacks; StatusBanner ties them to onMessage, for the
 * button by itself and for the further items through messageMenu.
 */
import type { AppMsg } from '../../app/model/messages.ts'
import { ComposerBanner } from '../../composer/view/composer-banner.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import type { StatusRingProps } from '../../ui/primitives/status-ring.tsx'
import { type MessageItem, messageMenu } from './message-menu.tsx'

/** Why the chosen model can't answer yet, and what can be done about it. */
export interface StatusNotice {
  readonly testId: string
  readonly ring: StatusRingProps
  readonly title: string
  readonly detail?: string
  readonly action?: {
    readonly label: string
    readonly testId: string
    /**
     * Handed to onMessage unchanged on a click, so whoever builds a notice needs no way to send.
     */
    readonly message: AppMsg
    readonly disabled?: boolean
    /** Leads somewhere else, instead of on. */
    readonly quiet?: boolean
  }
  readonly more?: { readonly testId: string; readonly items: readonly MessageItem[]; readonly disabled?: boolean }
}

export const alertRing: StatusRingProps = { state: 'semantic', tone: 'alert' }
export const warnRing: StatusRingProps = { state: 'semantic', tone: 'warn' }

export interface StatusBannerProps {
  readonly notice: StatusNotice
  readonly onMessage: (message: AppMsg) => void
}

/** The notice as one line above the composer, which stays where it is. */
export const StatusBanner = ({ notice, onMessage }: StatusBannerProps) => {
  // Action and more are taken out because the banner gets a Button and the result of messageMenu
  // in their place; the other fields go through as they are.
  const { action, more, ...banner } = notice
  return (
    <ComposerBanner
      {...banner}
      action={
        action && (
          <Button
            size="xs"
            {...(action.quiet && { color: 'secondary', variant: 'outline' })}
            disabled={action.disabled}
            testId={action.testId}
            onClick={() => onMessage(action.message)}
          >
            {action.label}
          </Button>
        )
      }
      more={more && messageMenu({ side: 'top', ...more, onMessage })}
    />
  )
}
