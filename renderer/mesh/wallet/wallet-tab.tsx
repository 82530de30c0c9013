/*
 * Holds the wallet tab's state and decides what each message does to it. A click that needs the
 * wallet sets `busy` and starts a command, whose answer returns as a Settled message that stores
 * the result. Entering the tab asks for a refresh, and so do a settled payment and a successful
 * export. Paying needs a quote in the model first, and typing another destination or amount drops
 * that quote.
 */
import { component, type Handlers, type Next, once, set } from '#platform/page/index.ts'
import { AskForPayment, CheckSweep, ExportExit, Pay, QuotePayment, RefreshWallet } from './commands.ts'
import { Msg, type WalletTabModel, type WalletTabShape } from './tab-shape.ts'
import { parseSats } from './wallet-texts.ts'
import { WalletView } from './wallet-view.tsx'

/** The check of a sweep needs one, also before the wallet has told. */
const ASSUMED_BALANCE_SATS = 10_000

/**
 * Wipes what the last step said, so an old error or notice doesn't stand beside new work.
 */
const begin = (model: WalletTabModel, busy: WalletTabModel['busy']) => set(model, { busy, error: null, notice: null })

/**
 * Leaves error and notice alone, so that "Payment submitted." outlasts the refresh that follows a
 * payment. The Refresh button goes through `begin` first, which does clear them.
 */
const refresh = (model: WalletTabModel) =>
  [set(model, { busy: 'refresh' }), RefreshWallet().as((news) => Msg.SettledWalletRefresh({ news }))] as const

/** The amount that was typed. Where none is, whoever is paid names it; what is no amount must never count as none. */
function withAmount(
  model: WalletTabModel,
  typed: string,
  ask: (amountSats: number | undefined) => Next<WalletTabShape>,
): Next<WalletTabShape> {
  const amountSats = parseSats(typed)
  // Blank text passes as undefined and `1,000` as 1000, but `1.5` parses to undefined with text in
  // the field and stops here with an error.
  const isWrong = typed.trim() !== '' && amountSats === undefined
  return isWrong ? set(model, { error: 'Enter the amount in whole sats.' }) : ask(amountSats)
}

const update: Handlers<WalletTabShape> = {
  ClickedWalletRefresh: (model) => refresh(begin(model, 'refresh')),
  // A refresh that went well keeps the error already there; otherwise a failed payment's error
  // would vanish as soon as its own refresh came back.
  SettledWalletRefresh: (model, { news: { backup, error, receipts, told } }) =>
    set(model, { busy: null, status: told, receipts, backup, error: error ?? model.error }),

  // Another destination or amount is another payment.
  Typed: (model, { drafts }) => {
    // Compared with undefined, as emptying a field to '' is a change too. Typing a receive amount
    // or a sweep address leaves the quote standing.
    const isOther = drafts.destination !== undefined || drafts.amount !== undefined
    return set(model, { drafts: set(model.drafts, drafts), quoted: isOther ? null : model.quoted })
  },

  SelectedWalletReceiveRail: (model, { rail }) => set(model, { receiveRail: rail }),
  ClickedWalletCreateReceive: (model) =>
    withAmount(model, model.drafts.receiveAmount, (amountSats) => [
      begin(model, 'receive'),
      AskForPayment({ kind: model.receiveRail, amountSats }).as((answer) => Msg.SettledWalletReceive({ answer })),
    ]),
  SettledWalletReceive: (model, { answer: { error, told } }) =>
    set(model, { busy: null, received: told, error, notice: error === null ? 'Receive request ready.' : null }),

  ClickedWalletQuote: (model) => {
    const destination = model.drafts.destination.trim()
    if (!destination) return set(model, { error: 'Enter a payment destination.' })
    return withAmount(model, model.drafts.amount, (amountSats) => {
      // The same object goes to the command and into its Settled message, so the quote is stored
      // beside exactly what it was made for.
      const asked = { destination, amountSats }
      return [
        set(begin(model, 'quote'), { paid: null }),
        QuotePayment(asked).as((answer) => Msg.SettledWalletQuote({ asked, answer })),
      ]
    })
  },
  // An answer that isn't ok leaves no quote to confirm, only the error.
  SettledWalletQuote: (model, { answer: { error, told }, asked }) =>
    set(model, { busy: null, quoted: told?.ok ? { asked, quote: told } : null, error }),
  ClickedWalletCancelQuote: (model) => set(model, { quoted: null }),
  // The guard matters even though the button is disabled while busy: a second click that arrives
  // before the redraw finds `busy` at 'pay' and changes nothing.
  ClickedWalletConfirmSend: (model) =>
    model.quoted && model.busy === null
      ? [begin(model, 'pay'), Pay(model.quoted.asked).as((answer) => Msg.SettledWalletPay({ answer }))]
      : model,
  SettledWalletPay: (model, { answer: { error, told } }) => {
    const notice = error === null ? 'Payment submitted.' : null
    // The quote goes whatever the answer was, so paying again takes a new quote. `busy` moves
    // straight from 'pay' to 'refresh', with no idle moment between.
    return refresh(set(model, { quoted: null, paid: told, error, notice }))
  },

  ToggledWalletReceipt: (model, { id, open }) => set(model, { openReceipt: open ? id : null }),
  ToggledWalletAdvanced: (model, { open }) => set(model, { advancedOpen: open }),
  ClickedWalletExportExit: (model) => [
    set(model, { busy: 'export-exit', error: null }),
    ExportExit().as((answer) => Msg.SettledWalletExportExit({ answer })),
  ],
  SettledWalletExportExit: (model, { answer: { error, told } }) => {
    // The answer is stored before the refresh starts from that model, so it stays visible
    // meanwhile.
    const exported = set(model, { busy: null, exported: told, error })
    return told?.ok ? refresh(exported) : exported // there is a backup now
  },
  ClickedWalletVerifyP2mr: (model) => {
    const destAddress = model.drafts.sweepTo.trim()
    if (!destAddress) return set(model, { error: 'Enter a destination address.' })
    // A known balance of 0 is used as it is; the assumed one steps in only where the model has
    // none.
    const balanceSat = model.status?.balanceSats ?? ASSUMED_BALANCE_SATS
    return [
      set(model, { busy: 'p2mr', error: null }),
      CheckSweep({ destAddress, balanceSat }).as((answer) => Msg.SettledWalletVerifyP2mr({ answer })),
    ]
  },
  SettledWalletVerifyP2mr: (model, { answer: { error, told } }) => set(model, { busy: null, checked: told, error }),
}

/** The developer's small bitcoin wallet. It keeps what it shows by itself; draw it only while `isWalletOn()`. */
export const WalletTab = component<WalletTabShape>('WalletTab', {
  init: () => ({
    status: null,
    receipts: [],
    backup: null,
    busy: null,
    notice: null,
    error: null,
    drafts: { receiveAmount: '', destination: '', amount: '', sweepTo: '' },
    receiveRail: 'spark',
    received: null,
    quoted: null,
    paid: null,
    openReceipt: null,
    advancedOpen: false,
    exported: null,
    checked: null,
  }),
  // Answers don't reach a tab that has been left, and what was quoted then may cost something else now.
  keep: { as: () => '', restore: (model) => set(model, { busy: null, quoted: null, notice: null, error: null }) },
  subscriptions: () => [once('wallet/Entered', Msg.ClickedWalletRefresh())],
  update,
  view: WalletView,
})
