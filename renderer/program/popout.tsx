import { component } from '#platform/page/index.ts'
import { initAppModel, type VizPane } from '../app/model/app-model.ts'
import type { AppShape } from '../app/model/app-shape.ts'
import { workspaceEvents } from '../app/subscriptions/workspace-events.ts'
import { appHandlers } from '../app/update/app-handlers.ts'
import { loadedPart } from '../chat/shell/loaded-part.tsx'

/** The pane that the window is there for, by the page's address. Null for the whole page. */
export function popoutOf(query: URLSearchParams): VizPane | null {
  const mode = query.get('mode')
  if (mode === 'qwen4-3d-popout') return 'qwen4_inference'
  return mode === 'surgery-3d-popout' || query.get('view') === 'surgery' ? 'surgery_studio' : null
}

/** The document waits for the whole page, and has its name. */
export function clearForPopout(pane: VizPane): void {
  document.title = pane === 'surgery_studio' ? 'Vadivez Arazor' : 'Inference HUD'
  document.getElementById('app')?.replaceChildren()
  document.querySelector('.vx-early-text')?.remove()
}

/** One pane alone in a window. It hears of models and settings, but has no conversation and needs no account. */
export const vantrelPopout = (pane: VizPane) => {
  const View = views[pane]
  return component<AppShape>('VantrelPopout', {
    init: ({ page }) => initAppModel(page),
    update: appHandlers,
    subscriptions: (_, { page }) => [page.desktop && workspaceEvents()],
    view: ({ model, props, send }) => <View model={model} desktop={props.page.desktop} onMessage={send} />,
  })
}

const views = {
  qwen4_inference: loadedPart(async () => {
    const { Qwen4InferencePane } = await import('../rsi/viz/pane/qwen4-pane.tsx')
    return (props) => <Qwen4InferencePane {...props} isPopout />
  }),
  surgery_studio: loadedPart(async () => {
    const { SurgeryStudioPane } = await import('../rsi/studio/studio-pane.tsx')
    return (props) => <SurgeryStudioPane {...props} isPopout />
  }),
}
