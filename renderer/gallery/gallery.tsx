/*
 * Draws one page from the sections it is given: a link for each title, and below them each
 * section's view under the same anchor. It keeps no state and handles no messages.
 */
import { component } from '#platform/page/index.ts'
import { LogoMark } from '../ui/icons/logo-mark.tsx'
import type { GallerySection } from './section.tsx'

interface GalleryShape {
  props: { sections: ReadonlyArray<GallerySection> }
  model: {}
  messages: {}
  events: {}
}

/** Every control of the kit in every state, to be looked at during development. */
export const Gallery = component<GalleryShape>('Gallery', {
  init: () => ({}),
  update: {},
  view: ({ props: { sections } }) => (
    <>
      <nav class="gallery-nav">
        <LogoMark variant="glyph" />
        {sections.map(({ title }) => (
          <a key={title} href={`#${anchor(title)}`}>
            {title}
          </a>
        ))}
      </nav>
      <main class="gallery">
        {sections.map(({ title, view: View }) => (
          <section key={title} id={anchor(title)}>
            <h2>{title}</h2>
            <View />
          </section>
        ))}
      </main>
    </>
  ),
})

/**
 * "Menus and dialogs" becomes "menus-and-dialogs". Titles must differ, since they serve as keys
 * and ids too.
 */
const anchor = (title: string) => title.toLowerCase().replaceAll(' ', '-')
