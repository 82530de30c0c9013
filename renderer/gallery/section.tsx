import type { Layer } from 'effect'
import type { ComponentChildren, FunctionComponent } from 'preact'

/** What a file of `sections/` exports as `section`. */
export interface GallerySection {
  readonly title: string
  readonly view: FunctionComponent
  /** Whom its commands ask: a scripted host. */
  readonly services?: Layer.Layer<never>
  /** What the cloud answers to its requests; nothing to those of other sections. */
  readonly cloud?: (path: string, body: unknown) => object | undefined
}

/** A row of the same control in several states, under a caption. */
export const Specimen = ({ name, children }: { name: string; children?: ComponentChildren }) => (
  <div class="specimen">
    <h3>{name}</h3>
    <div>{children}</div>
  </div>
)
