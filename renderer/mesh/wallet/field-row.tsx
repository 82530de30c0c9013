import type { ComponentChildren } from 'preact'
import { Input } from '../../ui/controls/input.tsx'
import { Row, type RowProps } from '../../ui/controls/rows/row.tsx'
import { type Drafts, Msg, type Shown } from './tab-shape.ts'

interface FieldRowProps extends Shown {
  readonly draft: keyof Drafts
  readonly icon: RowProps['icon']
  readonly label: string
  readonly explanation: string
  /** What the field is, for screen readers. */
  readonly name: string
  readonly placeholder: string
  readonly rowTestId: string
  readonly testId: string
  /** A button that does something with what was typed. */
  readonly children?: ComponentChildren
}

/** What Enter does with what was typed. */
const asks = {
  destination: Msg.ClickedWalletQuote,
  amount: Msg.ClickedWalletQuote,
  receiveAmount: Msg.ClickedWalletCreateReceive,
  sweepTo: Msg.ClickedWalletVerifyP2mr,
}

/** A line in which something is typed. */
export const FieldRow = ({ draft, explanation, id, model, send, ...props }: FieldRowProps) => (
  <Row
    size="settings"
    icon={props.icon}
    label={props.label}
    hint={{ id: id(draft), sentence: explanation }}
    testId={props.rowTestId}
    control={
      <>
        <Input
          size="sm"
          value={model.drafts[draft]}
          placeholder={props.placeholder}
          ariaLabel={props.name}
          attrs={{ 'aria-describedby': id(draft) }}
          readOnly={model.busy !== null} // a disabled one would lose the focus
          testId={props.testId}
          onKeyDown={({ composing, key }) => {
            if (key !== 'Enter' || composing) return false
            if (model.busy === null) send(asks[draft]())
            return true
          }}
          onInput={(value) => send(Msg.Typed({ drafts: { [draft]: value } }))}
        />
        {props.children}
      </>
    }
  />
)
