import { port } from '#platform/page/index.ts'
import type { Qwen4TelemetryFrame, Qwen4VizFocus } from '#shared/contracts/qwen4-telemetry.ts'
import type { SurgeryArmId } from '#shared/surgery/arms.ts'
import type { SurgeryStudioSnapshot } from '#shared/surgery/snapshot.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { SceneCallbacks, SceneHandle, SceneView } from '../scene-host.ts'
import type { SurgeryMode } from '../surgery/modes.ts'

/** What a person did in a scene. */
export type SceneEvent<Focus> =
  | { readonly kind: 'selected'; readonly focus: Focus; readonly layerIndex?: number; readonly armId?: SurgeryArmId }
  | { readonly kind: 'toggled_accent' }
  | { readonly kind: 'toggled_freeze' }

/** The local Qwen4 model at work, drawn into an element. */
export const AttachQwen4Scene = scenePort<Qwen4TelemetryFrame, Qwen4VizFocus>(
  'vantrel/AttachQwen4Gx3dCanvas',
  async (element, view, callbacks) => (await import('../scene-host.ts')).mountQwen4VizScene(element, view, callbacks),
)

/** What an adapter changes in a model, drawn into an element. */
export const AttachSurgeryScene = scenePort<SurgeryStudioSnapshot, SurgeryMode>(
  'vantrel/AttachSurgeryGx3dCanvas',
  async (element, view, callbacks) => (await import('../scene-host.ts')).mountSurgeryVizScene(element, view, callbacks),
)

type Entity = { readonly layerIndex?: number; readonly armId?: SurgeryArmId }

/** The scene is loaded when the element first stands in the page, which may be gone again by then. */
function scenePort<Data, Focus>(
  name: string,
  mount: (
    element: HTMLElement,
    view: SceneView<Data, Focus>,
    callbacks: SceneCallbacks<Focus, Entity>,
  ) => Promise<SceneHandle<Data, Focus>>,
) {
  const report = (context: string) => (error: unknown) => logNonFatalError('web/viz', error, `${context} ${name}`)
  return port<SceneEvent<Focus>, SceneView<Data, Focus>>(name, (element, shown, emit) => {
    let view = shown
    let scene: SceneHandle<Data, Focus> | undefined
    let isGone = false
    const dispose = (mounted: SceneHandle<Data, Focus>) => mounted.dispose().catch(report('dispose'))
    mount(element, view, {
      onSelect: (focus, { layerIndex, armId } = {}) => emit({ kind: 'selected', focus, layerIndex, armId }),
      onToggleAccent: () => emit({ kind: 'toggled_accent' }),
      onToggleFreeze: () => emit({ kind: 'toggled_freeze' }),
    }).then(
      (mounted) => {
        if (isGone) return void dispose(mounted)
        scene = mounted
        scene.show(view)
      },
      (error) => {
        element.dataset.failed = '' // the rest of the pane takes its place
        report('mount')(error)
      },
    )
    return {
      change(next) {
        view = next
        scene?.show(next)
      },
      detach() {
        isGone = true
        if (scene) void dispose(scene)
      },
    }
  })
}
