import type { Here } from '#platform/page/index.ts'
import type { ComposerShape } from '../model.ts'

/** What the views of the composer are drawn from. */
export type ComposerParts = Pick<Here<ComposerShape>, 'model' | 'props' | 'send'>
