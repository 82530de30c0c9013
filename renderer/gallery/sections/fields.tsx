/*
 * Shows the form controls in their sizes, variants and states, followed by alerts. The inputs and
 * text areas share one text, the single selects one choice, and the multiple select and the
 * checkbox group one list, so a change made in one control reaches its siblings through the model.
 * Every handler sends a message, the update stores its value, and the view hands it back to the
 * controls. The alerts hold no state.
 */
import { component, set, tagged } from '#platform/page/index.ts'
import { Alert } from '../../ui/controls/alert.tsx'
import { CheckboxControl } from '../../ui/controls/checkbox-control.tsx'
import { Input } from '../../ui/controls/input.tsx'
import { SelectControl } from '../../ui/controls/select-control.tsx'
import { Textarea } from '../../ui/controls/textarea.tsx'
import { CheckboxGroup } from '../../ui/headless/checkbox-group.tsx'
import { Icon } from '../../ui/icons/icon.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { Kbd } from '../../ui/primitives/kbd.tsx'
import { type GallerySection, Specimen } from '../section.tsx'

interface FieldsShape {
  props: {}
  /**
   * A choice of null means that nothing is picked yet. No message carries null, so once a model is
   * picked the choice can change but not return to empty.
   */
  model: { text: string; choice: string | null; some: readonly string[]; checked: boolean }
  messages: {
    Typed: { text: string }
    Chose: { choice: string }
    /**
     * Carries the whole new list and not the one item that changed, because the update replaces
     * what was there.
     */
    ChoseSome: { some: readonly string[] }
    Checked: { checked: boolean }
  }
  events: {}
}
const Msg = tagged<FieldsShape['messages']>()

/**
 * The values are what the model stores, and the labels are only shown. The same list fills the
 * selects and the checkbox group, so the disabled entry can be seen in both.
 */
const models = [
  { value: 'neon', label: 'Neon' },
  { value: 'carbon', label: 'Carbon' },
  { value: 'hydrogen', label: 'Hydrogen', disabled: true },
  { value: 'helium', label: 'Helium with a long name' },
]
/**
 * The const assertion keeps the literal types that the size props need; without it each entry
 * would be a plain string.
 */
const sizes = ['2xs', 'xs', 'sm', 'md', 'lg'] as const

const Fields = component<FieldsShape>('Fields', {
  // Two of the four models are chosen at the start, so the controls for several values open on a
  // partial selection, while the single selects open on their placeholder.
  init: () => ({ text: 'Fix the login', choice: null, some: ['neon', 'carbon'], checked: true }),
  update: {
    Typed: (model, { text }) => set(model, { text }),
    Chose: (model, { choice }) => set(model, { choice }),
    ChoseSome: (model, { some }) => set(model, { some }),
    Checked: (model, { checked }) => set(model, { checked }),
  },
  // Props written after a spread win over it. The placeholder samples rely on this to replace the
  // shared text with an empty value, and the multiple select to replace the single value with
  // undefined before it passes its list as values.
  view: ({ model: { text, choice, some, checked }, send }) => {
    // The parameter named text hides the model's text inside the handler, so what is sent is the
    // new input. Clearing sends the same message with an empty string and needs no case of its
    // own.
    const input = { value: text, ariaLabel: 'Text', onInput: (text: string) => send(Msg.Typed({ text })) }
    // Has no handler, so that the disabled and the multiple select can use it too; the other
    // selects add onPicked themselves.
    const select = { value: choice, items: models, placeholder: 'Choose', ariaLabel: 'Model' }
    const onPicked = ({ value }: { value: string }) => send(Msg.Chose({ choice: value }))
    // Three checkboxes share this flag and move together. The two disabled ones have fixed values,
    // so that both the checked and the unchecked look stay in view.
    const onCheckedChange = (checked: boolean) => send(Msg.Checked({ checked }))
    return (
      <>
        <Specimen name="Inputs">
          {sizes.map((size) => (
            <Input key={size} {...input} size={size} />
          ))}
        </Specimen>
        <Specimen name="Variants">
          <Input {...input} value="" placeholder="Outline" />
          <Input {...input} value="" placeholder="Soft" variant="soft" />
          <Input {...input} value="" placeholder="Ghost" variant="ghost" />
          <Input {...input} pill />
          <Input {...input} invalid />
          <Input {...input} disabled />
        </Specimen>
        <Specimen name="With more">
          <Input
            {...input}
            clearable
            onClear={() => send(Msg.Typed({ text: '' }))}
            startAdornment={<Icon name="search" size={14} />}
          />
          <Input {...input} endAdornment={<Kbd>↵</Kbd>} />
        </Specimen>
        <Specimen name="Selects">
          {sizes.map((size) => (
            <SelectControl key={size} {...select} size={size} onPicked={onPicked} />
          ))}
        </Specimen>
        <Specimen name="Variants">
          <SelectControl {...select} variant="soft" onPicked={onPicked} />
          <SelectControl {...select} variant="ghost" caret="chevron-down" onPicked={onPicked} />
          <SelectControl {...select} pill onPicked={onPicked} />
          <SelectControl {...select} invalid onPicked={onPicked} />
          <SelectControl {...select} disabled />
          <SelectControl
            {...select}
            value={undefined}
            values={some}
            onPickedValues={({ values }) => send(Msg.ChoseSome({ some: values }))}
          />
        </Specimen>
        <Specimen name="Text areas">
          <div style="width:320px">
            <Textarea {...input} autoResize placeholder="It grows with its text" />
          </div>
          <div style="width:200px">
            <Textarea {...input} variant="soft" rows={2} invalid />
          </div>
        </Specimen>
        <Specimen name="Checkboxes">
          <CheckboxControl checked={checked} label="Run the tests first" onCheckedChange={onCheckedChange} />
          <CheckboxControl checked={checked} label="Some" indeterminate onCheckedChange={onCheckedChange} />
          <CheckboxControl checked={checked} label="Behind" orientation="right" onCheckedChange={onCheckedChange} />
          <CheckboxControl checked label="Disabled" disabled onCheckedChange={onCheckedChange} />
          <CheckboxControl checked={false} label="Disabled" disabled onCheckedChange={onCheckedChange} />
        </Specimen>
        <Specimen name="A group of checkboxes">
          <CheckboxGroup value={some} onChanged={({ value }) => send(Msg.ChoseSome({ some: value }))}>
            <CheckboxControl parent label="All models" />
            {models.map(({ value, label, disabled }) => (
              <CheckboxControl key={value} value={value} label={label} disabled={disabled} />
            ))}
          </CheckboxGroup>
        </Specimen>
      </>
    )
  },
})

/**
 * Goes through five colours with the same words, so only the colour differs between them. The last
 * alert names no colour, turns its icon off and puts its action at the bottom, in a box half as
 * wide.
 */
const Alerts = () => (
  <>
    {(['primary', 'info', 'success', 'warning', 'danger'] as const).map((color) => (
      <Specimen key={color} name={color}>
        <Alert
          color={color}
          title="The model is loading"
          description="Messages wait until it is ready, which takes about a minute on this machine."
          actions={
            <Button size="sm" variant="outline">
              Cancel
            </Button>
          }
          attrs={{ style: 'width:560px' }}
        />
      </Specimen>
    ))}
    <Specimen name="Below">
      <Alert
        title="Out of memory"
        actionsPlacement="bottom"
        icon={false}
        actions={<Button size="sm">Free some</Button>}
        attrs={{ style: 'width:280px' }}
      />
    </Specimen>
  </>
)

export const section: GallerySection = {
  title: 'Fields',
  view: () => (
    <>
      <Fields />
      <Alerts />
    </>
  ),
}
