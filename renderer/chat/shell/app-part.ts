import type { ComponentChildren } from 'preact'
import type { AppModel } from '../../app/model/app-model.ts'
import type { AppMsg } from '../../app/model/messages.ts'

/** What every part of the page that a feature adds gets. */
export interface AppPartProps {
  readonly model: AppModel
  /** The page runs in a window of the desktop program. */
  readonly desktop: boolean
  readonly onMessage: (message: AppMsg) => void
}

/** A section, a pane or a screen. It draws nothing while there is nothing to show. */
export type AppPart = (props: AppPartProps) => ComponentChildren
