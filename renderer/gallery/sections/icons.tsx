/*
 * Shows the logo in its variants, then a sheet of all the icons named in iconNames, each at 20, at
 * its default size and at 14. The sheet follows that list, so a new icon appears without an edit
 * here.
 */
import { Icon } from '../../ui/icons/icon.tsx'
import { iconNames } from '../../ui/icons/icon-paths.ts'
import { LogoMark } from '../../ui/icons/logo-mark.tsx'
import { type GallerySection, Specimen } from '../section.tsx'

export const section: GallerySection = {
  title: 'Icons',
  view: () => (
    <>
      <Specimen name="Logo">
        <LogoMark size={48} />
        <LogoMark size={48} variant="glyph" />
        <LogoMark size={48} variant="glyph" outline />
        <LogoMark />
        <LogoMark variant="glyph" />
      </Specimen>
      <div class="icon-sheet">
        {iconNames.map((name) => (
          <figure key={name}>
            <Icon name={name} size={20} />
            <Icon name={name} />
            <Icon name={name} size={14} />
            <figcaption>{name}</figcaption>
          </figure>
        ))}
      </div>
    </>
  ),
}
