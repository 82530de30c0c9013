import { set } from '#platform/page/index.ts'
import type { AppModel } from '../model/app-model.ts'
import type { TeamsProjectsState } from '../model/teams-projects.ts'

/** The model with changes of its teams and projects. */
export const setTp = (model: AppModel, changes: Partial<TeamsProjectsState>): AppModel =>
  set(model, { tp: set(model.tp, changes) })

/** What the last change said is over. */
export const noTexts = { error: null, notice: null }
