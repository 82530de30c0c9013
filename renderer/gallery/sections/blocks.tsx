/*
 * Shows a card, a field group and a collapsible in the gallery, the last both enabled and
 * disabled. The card and the group are plain markup whose buttons have no handlers. The
 * collapsible needs state, so a small component keeps its open flag: the control reports a toggle,
 * the report becomes a message, the update stores it, and the next view passes the flag back down.
 */
import { component, set, tagged } from '#platform/page/index.ts'
import { Collapsible } from '../../ui/headless/collapsible.tsx'
import { Icon } from '../../ui/icons/icon.tsx'
import { Button, buttonAttrs } from '../../ui/primitives/button.tsx'
import { Card } from '../../ui/primitives/card.tsx'
import { FieldGroup } from '../../ui/primitives/field-group.tsx'
import { type GallerySection, Specimen } from '../section.tsx'

/**
 * The open flag lives in the model and not in the props, so a parent can disable the block but
 * can't open it.
 */
interface DisclosureShape {
  props: { disabled?: boolean }
  model: { open: boolean }
  messages: { Toggled: { open: boolean } }
  events: {}
}
const Msg = tagged<DisclosureShape['messages']>()

const Disclosure = component<DisclosureShape>('Disclosure', {
  // Starts closed whatever the props say, so the disabled sample shows its closed look.
  init: () => ({ open: false }),
  update: { Toggled: (model, { open }) => set(model, { open }) },
  // Collapsible hands its child function three wrappers, and the trigger and panel are wrapped
  // inside what root wraps. The chevron follows the open flag given to that function, while the
  // caption depends on the disabled prop alone.
  view: ({ model, props, send }) => (
    <Collapsible open={model.open} disabled={props.disabled} onToggled={({ open }) => send(Msg.Toggled({ open }))}>
      {({ root, trigger, panel, open }) =>
        root(
          <div>
            {trigger(
              <button type="button" {...buttonAttrs({ variant: 'ghost', size: 'sm' })}>
                <span class="vx-btn-inner">
                  <Icon name={open ? 'chevron-down' : 'chevron-right'} />
                  {props.disabled ? 'Not to be opened' : 'What has changed'}
                </span>
              </button>,
            )}
            {panel(
              <div class="vx-collapsible-panel">
                <p style="max-width:420px;padding:8px 12px;color:var(--vx-ink-body)">
                  Three files, 42 lines added and 7 removed. The tests that cover them ran twice and passed both times;
                  one of them takes longer than before.
                </p>
              </div>,
            )}
          </div>,
        )
      }
    </Collapsible>
  ),
})

/**
 * Disclosure appears twice and differs only in the disabled prop, so a change to its markup shows
 * in both specimens.
 */
export const section: GallerySection = {
  title: 'Blocks',
  view: () => (
    <>
      <Specimen name="Card">
        <Card attrs={{ style: 'width:380px' }}>
          <div style="display:grid;gap:12px;padding:16px">
            <h4>Delete this branch?</h4>
            <p style="color:var(--vx-ink-body)">It was merged yesterday. Its commits stay in the history.</p>
            <div style="display:flex;gap:8px">
              <Button size="sm">Delete</Button>
              <Button size="sm" color="secondary" variant="ghost">
                Keep
              </Button>
            </div>
          </div>
        </Card>
      </Specimen>
      <Specimen name="Field group">
        <FieldGroup label="Notify me">
          <Button variant="outline" size="sm">
            When a turn ends
          </Button>
          <Button variant="outline" size="sm">
            When I am asked
          </Button>
        </FieldGroup>
      </Specimen>
      <Specimen name="Collapsible">
        <Disclosure />
      </Specimen>
      <Specimen name="Disabled">
        <Disclosure disabled />
      </Specimen>
    </>
  ),
}
