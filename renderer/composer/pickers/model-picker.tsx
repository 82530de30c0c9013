/*
 * Holds the picker's small state, a query and the id of the highlighted model, and turns messages
 * into new state or requests to the parent. Whether the dialog is open, which model is selected
 * and which are favorites are props, so clicks only emit events and the parent has to act on them.
 * `listModels` derives sections, enabled rows and the highlight anew for the view and for the
 * keys, which keeps both in agreement.
 */
import { Effect } from 'effect'
import { afterDraw, command, component, once, set, subscription } from '#platform/page/index.ts'
import { matchesModelQuery } from '../../base/model-labels.ts'
import { groupModelPickerRows } from './group-models.ts'
import { ModelDialog } from './model-dialog.tsx'
import { ModelTrigger } from './model-trigger.tsx'
import { Event, type ModelPickerShape, Msg } from './shape.ts'
import './model-picker.css'

/** Names the chosen model and lets the person choose another one. */
export const ModelPicker = component<ModelPickerShape>('ModelPicker', {
  init: ({ selectedModel }) => ({ query: '', activeId: selectedModel }),
  // `once` is listed only while the dialog is open, so that an opening sends `Opened`.
  subscriptions: (_, { open }) => [keySigns(), open && once('ModelPicker/Opened', Msg.Opened())],
  update: {
    ClickedTrigger: (model) => [model, Event.RequestedOpen()],
    // The reset happens here and not on closing: an old query is cleared and the highlight returns
    // to the selected model.
    Opened: (model, _, { selectedModel }) => [
      set(model, { query: '', activeId: selectedModel }),
      ShowModelRow({ id: selectedModel }),
    ],
    ClosedDialog: (model) => [model, Event.RequestedClose()],
    // The empty id lets `listModels` pick the best match for the new text. A query of spaces alone
    // counts as none and highlights the selected model.
    UpdatedQuery: (model, { value }, { selectedModel }) =>
      set(model, { query: value, activeId: value.trim() ? '' : selectedModel }),
    MovedActive: (model, { delta }, props) => {
      const { enabled, active } = listModels(model, props)
      // Wraps at both ends. With three rows, 2 + 1 gives 3 % 3 = 0, the first; 0 - 1 gives -1,
      // which `at` reads as the last. Disabled rows are stepped over.
      const next = active && enabled.at((enabled.indexOf(active) + delta) % enabled.length)
      return next ? [set(model, { activeId: next.id }), ShowModelRow({ id: next.id })] : model
    },
    // Doesn't scroll, unlike the arrow keys: the list would move away under the pointer.
    HoveredRow: (model, { modelId }) => set(model, { activeId: modelId }),
    SubmittedActive: (model, _, props) => {
      const { active } = listModels(model, props)
      return active ? [model, Event.SelectedModel({ modelId: active.id })] : model
    },
    ClickedRow: (model, { modelId }) => [model, Event.SelectedModel({ modelId })],
    ToggledActiveFavorite: (model, _, props) => {
      const { active } = listModels(model, props)
      return active ? toggleFavorite(model, active.id) : model
    },
    ClickedRowFavorite: (model, { modelId }) => toggleFavorite(model, modelId),
    ClickedManage: (model) => [model, Event.RequestedManage()],
    ClickedDownloadLocal: (model, { modelId }) => [model, Event.RequestedDownloadLocal({ modelId })],
  },
  view: ({ model, props, send, id }) => (
    <div class={props.hideTrigger ? 'contents' : 'inline-block'}>
      {!props.hideTrigger && <ModelTrigger {...props} onClick={() => send(Msg.ClickedTrigger())} />}
      <ModelDialog {...listModels(model, props)} query={model.query} props={props} send={send} id={id} />
    </div>
  ),
})

/** The signs of its keys stand in a large font file, for which the open dialog would have to wait. */
const keySigns = subscription<never>('vx-composer/LoadKeySigns', () => {
  // The text passed along limits loading to the font faces that hold these signs.
  const idle = requestIdleCallback(() => document.fonts.load('1em "Inter Variable"', '↵⌘'))
  // Without this, the load would still run after the picker is gone.
  return () => cancelIdleCallback(idle)
})

type Model = ModelPickerShape['model']

/** What is listed, and which of it is highlighted: what is searched by name comes before what is found by other words. */
function listModels({ query, activeId }: Model, props: ModelPickerShape['props']) {
  const { models, favoriteModels: favorites, recentModels: recent } = props
  const sections = groupModelPickerRows({ models, favorites, recent, query })
  // Follows the order on screen across sections, which is also the order the arrow keys take.
  const enabled = sections.flatMap(({ items }) => items).filter(({ disabled }) => !disabled)
  // The stored id counts only while its row is listed and enabled. Next comes the first row whose
  // name matches, then the first row at all; with no enabled rows it is undefined, and Enter does
  // nothing.
  const active =
    enabled.find(({ id }) => id === activeId) ??
    enabled.find(({ name }) => matchesModelQuery(query, [name])) ??
    enabled[0]
  return { sections, enabled, active }
}

/** The model moves to another section, and the highlight with it. */
const toggleFavorite = (model: Model, modelId: string) =>
  [set(model, { activeId: modelId }), Event.ToggledFavorite({ modelId }), ShowModelRow({ id: modelId })] as const

/**
 * Waits for the drawing, since a toggled favorite has yet to appear in its new section. Ids are
 * escaped for the selector, 'nearest' leaves a visible row where it is, and a missing row is
 * ignored.
 */
const ShowModelRow = command('vx-composer/ShowModelRow', ({ id }: { id: string }) =>
  Effect.sync(() =>
    afterDraw(() =>
      document.querySelector(`[data-model-row-id="${CSS.escape(id)}"]`)?.scrollIntoView({ block: 'nearest' }),
    ),
  ),
)
