import type { ComponentChildren, FunctionComponent } from 'preact'

/** What a file of `sections/` exports as `section`. */
export interface GallerySection {
  readonly title: string
  readonly view: FunctionComponent
}

/** A row of the same control in several states, under a caption. */
export const Specimen = ({ name, children }: { name: string; children?: ComponentChildren }) => (
  <div class="specimen">
    <h3>{name}</h3>
    <div>{children}</div>
  </div>
)
