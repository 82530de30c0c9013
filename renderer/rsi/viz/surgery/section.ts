/*
 * Narrows the shared entity and section types to the surgery snapshot and its modes, and lets an
 * entity name an arm, a gate or a pipeline stage.
 */
import type { SurgeryArmId } from '#shared/surgery/arms.ts'
import type { SurgeryPipelineStage, SurgeryStudioSnapshot } from '#shared/surgery/snapshot.ts'
import type { SceneEntity, SceneSection } from '../scene-section.ts'
import type { SurgeryMode } from './modes.ts'

/** A click on it also selects whatever it names here. */
export interface SurgerySceneEntity extends SceneEntity<SurgeryStudioSnapshot, SurgeryMode> {
  readonly armId?: SurgeryArmId
  readonly gateNumber?: number
  readonly stageId?: SurgeryPipelineStage['id']
}
export type SurgerySceneSection = SceneSection<SurgeryStudioSnapshot, SurgerySceneEntity>
