/*
 * Lays out the button family: colours by variant, the sizes, and the relatives that link or copy.
 * Nothing here holds state, so selected, disabled and loading are fixed props. The variant and
 * size rows are mapped from the token lists, so an entry added there appears here without an edit,
 * while the colours are listed by hand.
 */
import { Icon } from '../../ui/icons/icon.tsx'
import { AppleMark, GoogleMark } from '../../ui/icons/provider-marks.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { CopyButton } from '../../ui/primitives/copy-button.tsx'
import { LinkButton } from '../../ui/primitives/link-button.tsx'
import { controlSizes, controlVariants } from '../../ui/tokens/controls.ts'
import { type GallerySection, Specimen } from '../section.tsx'

/**
 * Returns an array of three keyed rows, one for each colour. A row has a button for each entry of
 * controlVariants and then three states. Selected is drawn as outline, while disabled and loading
 * name no variant and so take the button's default.
 */
const Variants = () =>
  (['primary', 'secondary', 'danger'] as const).map((color) => (
    <Specimen key={color} name={color}>
      {controlVariants.map((variant) => (
        <Button key={variant} color={color} variant={variant}>
          {variant}
        </Button>
      ))}
      <Button color={color} variant="outline" selected>
        selected
      </Button>
      <Button color={color} disabled>
        disabled
      </Button>
      <Button color={color} loading>
        loading
      </Button>
    </Specimen>
  ))

/**
 * The first four rows each walk controlSizes, with the size itself as key and caption. Buttons
 * that hold just an icon have no text to be named by, so they carry the size as aria-label; keep
 * one on any icon button added here.
 */
const Sizes = () => (
  <>
    <Specimen name="Sizes">
      {controlSizes.map((size) => (
        <Button key={size} size={size} variant="outline">
          <Icon name="plus" />
          {size}
        </Button>
      ))}
    </Specimen>
    <Specimen name="Icons alone">
      {controlSizes.map((size) => (
        <Button key={size} size={size} variant="outline" uniform attrs={{ 'aria-label': size }}>
          <Icon name="settings" />
        </Button>
      ))}
    </Specimen>
    <Specimen name="Ghosts">
      {controlSizes.map((size) => (
        <Button key={size} size={size} color="secondary" variant="ghost" uniform attrs={{ 'aria-label': size }}>
          <Icon name="more-horizontal" />
        </Button>
      ))}
    </Specimen>
    <Specimen name="Pills">
      {controlSizes.map((size) => (
        <Button key={size} size={size} pill>
          {size}
        </Button>
      ))}
    </Specimen>
    <Specimen name="Block">
      <Button block>Continue</Button>
      <Button block variant="outline" size="lg">
        Continue
      </Button>
    </Specimen>
  </>
)

/**
 * The disabled link is still given an href, so that sample shows how LinkButton treats a target it
 * must not offer. The copy buttons share one value and differ in label, look and state.
 */
const Others = () => (
  <>
    <Specimen name="Marks">
      <Button variant="outline" size="lg">
        <GoogleMark />
        Continue with Google
      </Button>
      <Button variant="outline" size="lg">
        <AppleMark />
        Continue with Apple
      </Button>
    </Specimen>
    <Specimen name="Links">
      <LinkButton href="https://example.org" variant="outline">
        Documentation
        <Icon name="arrow-up-right" />
      </LinkButton>
      <LinkButton href="#buttons">Here</LinkButton>
      <LinkButton href="#buttons" variant="outline" disabled>
        Nowhere
      </LinkButton>
    </Specimen>
    <Specimen name="Copy">
      <CopyButton copyValue="vx-1234" />
      <CopyButton copyValue="vx-1234" label="Copy key" variant="outline" />
      <CopyButton
        copyValue="vx-1234"
        label="Copy key"
        copiedLabel="On your clipboard"
        color="primary"
        variant="solid"
      />
      <CopyButton copyValue="vx-1234" label="Copy key" variant="outline" disabled />
    </Specimen>
  </>
)

export const section: GallerySection = {
  title: 'Buttons',
  view: () => (
    <>
      <Variants />
      <Sizes />
      <Others />
    </>
  ),
}
