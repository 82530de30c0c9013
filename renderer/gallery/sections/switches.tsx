/*
 * Shows the choice controls (switches, segments, a word switcher, sliders and tabs) in their
 * variants, driven by one small model. A control reports a new value, `send` turns it into a
 * message, and `update` writes it to the matching field, from which the controls are drawn again.
 * Variants of one kind share a field, so using one moves its siblings too, which shows that they
 * follow the model and not a state of their own.
 */
import { component, set, tagged } from '#platform/page/index.ts'
import { SegmentedControl } from '../../ui/controls/segmented-control.tsx'
import { SliderControl } from '../../ui/controls/slider-control.tsx'
import { StyledTabs } from '../../ui/controls/styled-tabs.tsx'
import { SwitchControl } from '../../ui/controls/switch-control.tsx'
import { WordSwitcher } from '../../ui/controls/word-switcher.tsx'
import { type GallerySection, Specimen } from '../section.tsx'

interface SwitchesShape {
  props: {}
  /**
   * `view`, `tab` and `place` are plain strings, so the compiler does not check them against the
   * options they name.
   */
  model: { on: boolean; view: string; tab: string; place: string; heat: number }
  messages: {
    Switched: { on: boolean }
    Chose: { view: string }
    Opened: { tab: string }
    Moved: { place: string }
    Slid: { heat: number }
  }
  events: {}
}
const Msg = tagged<SwitchesShape['messages']>()

/**
 * `as const` keeps the values and icon names as literals instead of widening them to `string`.
 * `map` is there to show a disabled option.
 */
const views = [
  { value: 'graph', label: 'Graph', icon: 'rings' },
  { value: 'list', label: 'List', icon: 'rows' },
  { value: 'map', label: 'Map', icon: 'globe', disabled: true },
] as const

const Switches = component<SwitchesShape>('Switches', {
  // The starting strings have to match an option: `graph` in `views`, `files` among the tabs and
  // `local` among the words.
  init: () => ({ on: true, view: 'graph', tab: 'files', place: 'local', heat: 0.7 }),
  update: {
    // Here and below, a message replaces just its own field, so choosing a tab leaves the slider
    // where it was.
    Switched: (model, { on }) => set(model, { on }),
    Chose: (model, { view }) => set(model, { view }),
    Opened: (model, { tab }) => set(model, { tab }),
    Moved: (model, { place }) => set(model, { place }),
    Slid: (model, { heat }) => set(model, { heat }),
  },
  view: ({ model: { on, view, tab, place, heat }, send }) => {
    // The inner `on` is the state that the control reports, not the one from the model. The two
    // disabled switches have a fixed `checked`, so both looks stay visible whatever the model
    // says.
    const onCheckedChange = (on: boolean) => send(Msg.Switched({ on }))
    // Spread into six segmented controls, with size, `pill`, `disabled` or `block` added per use.
    // Picking `list` in one therefore selects it in the other five.
    const choice = { value: view, options: views, onChange: (view: string) => send(Msg.Chose({ view })) }
    // Shared by the normal and the `xs` tabs, so they open the same panel. Panels are functions,
    // which leaves it to the tabs when the content is made; the disabled tab has none to give.
    const tabs = {
      value: tab,
      onSelect: (tab: string) => send(Msg.Opened({ tab })),
      tabs: [
        { value: 'files', label: 'Files', icon: 'folder', badge: 12, panel: () => 'Twelve files have changed.' },
        { value: 'tests', label: 'Tests', panel: () => 'All tests pass.' },
        { value: 'log', label: 'Everything else', panel: () => 'Nothing else has happened.' },
        { value: 'none', label: 'Disabled', disabled: true, panel: () => null },
      ],
    } as const
    // Both sliders show `heat`, so the disabled one follows its neighbour. With steps of 0.1 up to
    // 1.5, the initial 0.7 falls on a step.
    return (
      <>
        <Specimen name="Switches">
          <SwitchControl checked={on} ariaLabel="Alone" onCheckedChange={onCheckedChange} />
          <SwitchControl checked={on} label="Send crash reports" onCheckedChange={onCheckedChange} />
          <SwitchControl checked={!on} label="Before" labelPosition="start" onCheckedChange={onCheckedChange} />
          <SwitchControl checked label="Disabled" disabled onCheckedChange={onCheckedChange} />
          <SwitchControl checked={false} label="Disabled" disabled onCheckedChange={onCheckedChange} />
        </Specimen>
        <Specimen name="Segments">
          {(['sm', 'md', 'lg'] as const).map((size) => (
            <SegmentedControl key={size} {...choice} size={size} ariaLabel="View" />
          ))}
          <SegmentedControl {...choice} pill ariaLabel="View" />
          <SegmentedControl {...choice} disabled ariaLabel="View" />
        </Specimen>
        <Specimen name="As wide">
          <div style="width:420px">
            <SegmentedControl {...choice} block ariaLabel="View" />
          </div>
        </Specimen>
        <Specimen name="Two words">
          <WordSwitcher
            label="Where it runs"
            value={place}
            words={[
              { value: 'local', word: 'Local' },
              { value: 'cloud', word: 'Cloud' },
            ]}
            onSelect={(place) => send(Msg.Moved({ place }))}
          />
        </Specimen>
        <Specimen name="Sliders">
          {[false, true].map((disabled) => (
            <div key={disabled} style="width:240px">
              <SliderControl
                value={heat}
                max={1.5}
                step={0.1}
                label="Temperature"
                disabled={disabled}
                onChange={(heat) => send(Msg.Slid({ heat }))}
              />
            </div>
          ))}
        </Specimen>
        <Specimen name="Tabs">
          <div style="width:480px">
            <StyledTabs {...tabs} />
          </div>
        </Specimen>
        <Specimen name="Small">
          <div style="width:480px">
            <StyledTabs {...tabs} size="xs" />
          </div>
        </Specimen>
      </>
    )
  },
})

export const section: GallerySection = { title: 'Switches', view: () => <Switches /> }
