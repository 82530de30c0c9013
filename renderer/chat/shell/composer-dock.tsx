/*
 * Draws the composer with the notices and pickers around it, and keeps two things of its own: a
 * question asked beside the conversation and a short notice. Commands from the prompt field arrive
 * in run. Compacting and side questions become messages of this component, whose updates start an
 * effect and receive its result as a further message. The other commands are turned into messages
 * for the program. The program's model comes in as a prop and is only read here.
 */
import { Effect } from 'effect'
import { cancel, command, component, set, tagged } from '#platform/page/index.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import type { PageCommand } from '../../composer/suggest/slash-commands.ts'
import { activeAdapterServer, SurgicalLoraBanner } from '../../rsi/view/surgical-lora.tsx'
import { AsideCard } from '../cards/aside-card.tsx'
import { modelNotice } from '../cards/model-notice.ts'
import { StatusBanner } from '../cards/status-banner.tsx'
import { type AsideAnswer, AskAside, CompactSession } from '../commands/session-commands.ts'
import type { AppPartProps } from './app-part.ts'
import { AttachmentError } from './attachment-error.tsx'
import { ContextStrip } from './context-strip.tsx'
import { PromptField } from './prompt-field.tsx'
import { Toast } from './toast.tsx'
import './composer-dock.css'

/**
 * Remembers in which chat the question was asked. With chatGen 3 and no id yet, the card shows as
 * long as chatGen is 3; at 4 it is gone, since an empty id matches nothing. With an id, it shows
 * again when that conversation is opened.
 */
interface Aside extends Pick<AppModel, 'chatGen' | 'conversationId'> {
  readonly question: string
}

interface ComposerDockShape {
  props: {
    model: AppModel
    desktop: boolean
    /** The setup card tells of the model's file. */
    setupShown: boolean
    send: (message: AppMsg) => void
  }
  model: {
    /**
     * A question that was asked beside the conversation, and is shown only there, also when the person comes back to it.
     * Without answer and error it is still being answered.
     */
    aside: (Aside & AsideAnswer) | null
    notice: string | null
  }
  messages: {
    AskedAside: { question: string }
    AnsweredAside: AsideAnswer
    ClosedAside: {}
    RequestedCompaction: {}
    Compacted: { error: string | null }
    DismissedNotice: {}
  }
  events: {}
}
const Msg = tagged<ComposerDockShape['messages']>()

const NOTICE_SHOWN_MS = 4000
const WaitNoticeShown = command('chat/WaitNoticeShown', () => Effect.sleep(NOTICE_SHOWN_MS), { mode: 'switch' })

/** Where the person writes, with what concerns the next prompt. */
export const ComposerDock = component<ComposerDockShape>('ComposerDock', {
  init: () => ({ aside: null, notice: null }),
  update: {
    // A new question replaces the former one along with its answer. The ids are taken from the
    // props now, because another chat may be shown by the time the answer comes.
    AskedAside: (model, { question }, { model: { chatGen, conversationId } }) => [
      set(model, { aside: { question, chatGen, conversationId, answer: null, error: null } }),
      AskAside({ question }).as(Msg.AnsweredAside),
    ],
    // An answer can come after the card was closed; it is dropped then. Otherwise its fields
    // replace the nulls, and the question keeps its ids.
    AnsweredAside: (model, answered) => (model.aside ? set(model, { aside: { ...model.aside, ...answered } }) : model),
    // Closing also cancels the request, or work would go on for an answer that has no card.
    ClosedAside: (model) => [set(model, { aside: null }), cancel(AskAside)],
    // The timer of an earlier notice must end first. If a result was shown at 0 s and compacting
    // starts again at 3 s, that timer would remove the new notice at 4 s. This notice gets no
    // timer, since it should last until Compacted replaces it.
    RequestedCompaction: (model, _, { model: { conversationId } }) => [
      set(model, { notice: 'Compacting the conversation…' }),
      cancel(WaitNoticeShown),
      CompactSession({ conversationId }).as((error) => Msg.Compacted({ error })),
    ],
    // Both outcomes use the same notice: the error text if there is one, else the success text.
    // Now that the work is over, the notice goes by itself after 4000 ms.
    Compacted: (model, { error }) => [
      set(model, { notice: error ?? 'The conversation is compacted.' }),
      WaitNoticeShown().as(() => Msg.DismissedNotice()),
    ],
    DismissedNotice: (model) => set(model, { notice: null }),
  },
  view: ({ model: { aside, notice }, props, send }) => {
    // There are two ways to send: send reaches the update above, tell reaches the program. Mixing
    // them up is easy, as the prop is called send too.
    const { model, desktop, send: tell } = props
    const run = (command: PageCommand, args: string) => {
      if (command === 'compact') return send(Msg.RequestedCompaction())
      if (command === 'side' || command === 'btw') return send(Msg.AskedAside({ question: args }))
      tell(messageOf(command, args))
    }
    const status = modelNotice(model, desktop, props.setupShown)
    return (
      <div class="vx-composer-dock">
        {aside && isAskedHere(aside, model) && <AsideCard {...aside} onClose={() => send(Msg.ClosedAside())} />}
        {model.attachmentError && <AttachmentError error={model.attachmentError} onMessage={tell} />}
        {status && <StatusBanner notice={status} onMessage={tell} />}
        <PromptField model={model} desktop={desktop} onMessage={tell} onCommand={run} />
        <ContextStrip model={model} desktop={desktop} onMessage={tell} />
        <ActiveAdapter model={model} onMessage={tell} />
        {notice && <Toast notice={notice} onDismiss={() => send(Msg.DismissedNotice())} />}
      </div>
    )
  },
})

/** A new chat has no id yet. */
const isAskedHere = ({ chatGen, conversationId }: Aside, model: AppModel) =>
  chatGen === model.chatGen || (conversationId !== '' && conversationId === model.conversationId)

/** Says so when the model on this machine answers with an adapter. */
const ActiveAdapter = ({ model, onMessage }: Pick<AppPartProps, 'model' | 'onMessage'>) => {
  const server = activeAdapterServer(model)
  return (
    <SurgicalLoraBanner
      scorecard={server?.activeSurgicalScorecard}
      activeLoraPath={server?.activeLoraPath}
      onInspect3d={() => onMessage(AppMsg.OpenedViz({ pane: 'surgery_studio' }))}
    />
  )
}

/**
 * Takes exactly the commands that run leaves over, so a new PageCommand that run doesn't handle
 * fails to type-check at the call. Only 'clear' uses what was typed after the command, as the
 * prompt of the new conversation.
 */
function messageOf(command: 'clear' | 'settings' | 'model', prompt: string): AppMsg {
  switch (command) {
    case 'clear':
      return AppMsg.StartedNewConversation({ prompt })
    case 'settings':
      return AppMsg.RequestedOpenSettings()
    case 'model':
      return AppMsg.OpenedModelPicker()
  }
}
