/** A task of the Terminal-Bench catalogue, as the composer suggests it. */
export interface TBenchTaskSummary {
  slug: string
  suite: 'tb4' | 'tb2' | 'custom'
  suiteLabel: string
  category?: string
  difficulty?: string
  description?: string
  hasPrebuiltImage?: boolean
}
