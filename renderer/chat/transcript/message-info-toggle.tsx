/*
 * Draws an info button with a text beside it and, while open, a drawer with the verification. A
 * click sends Toggled, update flips the model, and view draws from it. The text is there whether
 * open or closed.
 */
import { component, set, tagged } from '#platform/page/index.ts'
import type { GoalVerificationReceipt } from '#shared/contracts/goal-verification.ts'
import { Icon } from '../../ui/icons/icon.tsx'
import { VerificationDrawer } from './verification-drawer.tsx'

interface MessageInfoToggleShape {
  props: { infoText: string; verification?: GoalVerificationReceipt }
  model: { open: boolean }
  messages: { Toggled: {} }
  events: {}
}
const Msg = tagged<MessageInfoToggleShape['messages']>()

/** How a reply came about and, opened, how its goal was verified. */
export const MessageInfoToggle = component<MessageInfoToggleShape>('MessageInfoToggle', {
  // Starts closed, and no prop can open it: only Toggled changes this.
  init: () => ({ open: false }),
  update: { Toggled: (model) => set(model, { open: !model.open }) },
  // The drawer needs both an open model and a receipt. Without a receipt, a click still flips
  // `aria-expanded` but adds nothing below.
  view: ({ model: { open }, props: { infoText, verification }, send }) => (
    <span
      data-slot="message-info-group"
      data-open={open ? 'true' : undefined}
      data-has-verification={verification ? 'true' : undefined}
    >
      <span data-slot="message-info-row">
        <button
          type="button"
          data-slot="message-lane-btn"
          data-active={open ? 'true' : undefined}
          aria-label="Model info"
          title="Model info"
          aria-expanded={open}
          onClick={() => send(Msg.Toggled())}
        >
          <Icon name="info" size={14} />
        </button>
        <span data-slot="message-info-meta" data-testid="message-info-meta">
          {infoText}
        </span>
      </span>
      {open && verification && <VerificationDrawer receipt={verification} />}
    </span>
  ),
})
