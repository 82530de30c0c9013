/*
 * Shows rows as they serve for navigation, transfers and settings, along with hint tiles and a
 * panel header. One component holds the state of them all, and controls that stand for the same
 * thing share a field, so picking a hint tile also moves the selection in the list of places. Each
 * handler sends a message, the update stores the result, and the view passes it to all the
 * controls that show it.
 */
import { component, set, tagged } from '#platform/page/index.ts'
import { HintTiles } from '../../ui/controls/rows/hint-tiles.tsx'
import { PanelHeader } from '../../ui/controls/rows/panel-header.tsx'
import { Row, RowList } from '../../ui/controls/rows/row.tsx'
import { AdvancedSettingsBlock, SettingsSection } from '../../ui/controls/rows/settings-section.tsx'
import { SelectControl } from '../../ui/controls/select-control.tsx'
import { SwitchControl } from '../../ui/controls/switch-control.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { type GallerySection, Specimen } from '../section.tsx'

interface RowsShape {
  props: {}
  /**
   * The selected id is one of those in places, which the rows and the hint tiles have in common.
   * The open ids are a list because the advanced block takes one, though the update never puts
   * more than one in it.
   */
  model: { selected: string; expanded: boolean; on: boolean; openIds: ReadonlyArray<string> }
  messages: {
    Selected: { id: string }
    /**
     * Has no payload, because the update flips the flag it finds; the switch, in contrast, says
     * which value it wants.
     */
    Expanded: {}
    Switched: { on: boolean }
    Toggled: { id: string; open: boolean }
  }
  events: {}
}
const Msg = tagged<RowsShape['messages']>()

/**
 * The const assertion keeps the icon names as literals, so that a wrong one fails to compile where
 * it is used.
 */
const places = [
  { id: 'chats', label: 'Chats', icon: 'message-square' },
  { id: 'mesh', label: 'Mesh', icon: 'rings' },
  { id: 'settings', label: 'Settings', icon: 'sliders' },
] as const

/**
 * Derived from places so that the ids can't drift apart. The first becomes id chats, icon
 * message-square and name Chats; the sentence is the same for all three.
 */
const hints = places.map(({ id, label, icon }) => ({
  id,
  icon,
  name: label,
  sentence: 'It opens here, beside your work.',
}))

const Rows = component<RowsShape>('Rows', {
  init: () => ({ selected: 'chats', expanded: false, on: true, openIds: [] }),
  update: {
    Selected: (model, { id }) => set(model, { selected: id }),
    Expanded: (model) => set(model, { expanded: !model.expanded }),
    Switched: (model, { on }) => set(model, { on }),
    // Opening replaces the list and closing empties it, whatever id is given. With one block that
    // is enough; with a second, opening either would close the other.
    Toggled: (model, { id, open }) => set(model, { openIds: open ? [id] : [] }),
  },
  view: ({ model: { selected, expanded, on, openIds }, send }) => {
    // Used in two settings rows, crash reports and proxy, which therefore switch together. The
    // handler's parameter hides the model's flag, so the new value is what gets sent.
    const switchControl = (
      <SwitchControl checked={on} ariaLabel="On" onCheckedChange={(on) => send(Msg.Switched({ on }))} />
    )
    // Goes into a row 240 pixels wide, and into one of 420 as both title and subtitle, to show how
    // text too long for its row is handled.
    const long = 'A long title that a person has given to a chat about very many things'
    // The places are spread without their id, which is used for the key and the selection instead.
    // The settings rows include a null between two elements, so that section is also given an
    // entry with no row in it.
    return (
      <>
        <Specimen name="Places">
          <div style="width:240px">
            <RowList label="Places" dividers={false}>
              {places.map(({ id, ...place }) => (
                <Row key={id} {...place} selected={id === selected} onSelect={() => send(Msg.Selected({ id }))} />
              ))}
              <Row title={long} ring={{ state: 'working' }} control="3" href="#rows" />
              <Row label="Disabled" icon="cloud" disabled onSelect={() => {}} />
              <Row label="Credits" icon="gauge" control="$12.40" onSelect={() => {}} />
            </RowList>
          </div>
        </Specimen>
        <Specimen name="With lines">
          <div style="width:420px">
            <RowList label="Transfers">
              <Row
                ring={{ state: 'semantic' }}
                pair={{ primary: 'Qwen 4', muted: '12.4 GB' }}
                subtitle="Seeding to 3 peers"
                expanded={expanded}
                onSelect={() => send(Msg.Expanded())}
              />
              <Row
                ring={{ state: 'semantic', tone: 'alert' }}
                pair={{ primary: 'Neon', muted: 'Failed', separator: '·' }}
                subtitle="The disk is full"
                subtitleTone="alert"
              />
              <Row title={long} subtitle={long} icon="folder" control={<Button size="xs">Open</Button>} />
            </RowList>
          </div>
        </Specimen>
        <Specimen name="Settings">
          <div style="width:560px">
            <SettingsSection
              title="Privacy"
              rows={[
                <Row
                  key="reports"
                  size="settings"
                  label="Crash reports"
                  hint={{ id: 'hint-reports', sentence: 'They say what failed, and never what you wrote.' }}
                  control={switchControl}
                />,
                null,
                <Row
                  key="memory"
                  size="settings"
                  label="Memory"
                  subtitle="What agents remember of earlier chats"
                  control={
                    <SelectControl
                      value="all"
                      items={[{ value: 'all', label: 'Everything' }]}
                      variant="ghost"
                      ariaLabel="Memory"
                    />
                  }
                />,
                <Row key="data" size="settings" label="Stored data" control="1.2 GB" onSelect={() => {}} />,
              ]}
              after={
                <AdvancedSettingsBlock
                  id="privacy"
                  openIds={openIds}
                  rows={<Row size="settings" label="Proxy" control={switchControl} />}
                  onToggle={(id, open) => send(Msg.Toggled({ id, open }))}
                />
              }
            />
          </div>
        </Specimen>
        <Specimen name="Hints">
          {(['below', 'above', 'beside'] as const).map((placement) => (
            <HintTiles
              key={placement}
              label="Places"
              items={hints}
              activeId={selected}
              activeAs="current"
              placement={placement}
              testId={`hints-${placement}`}
              onSelected={({ id }) => send(Msg.Selected({ id }))}
            />
          ))}
        </Specimen>
        <Specimen name="Panel">
          <div style="width:320px;border:1px solid var(--vx-border);border-radius:12px">
            <PanelHeader title="Transfers" icon="globe" onClose={() => {}} />
          </div>
        </Specimen>
      </>
    )
  },
})

export const section: GallerySection = { title: 'Rows', view: () => <Rows /> }
