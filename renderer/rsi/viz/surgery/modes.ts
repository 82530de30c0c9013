/** The views of the surgery scene, in their order. */
export const surgeryModes = ['surface', 'projection', 'pipeline', 'gates', 'arms'] as const
export type SurgeryMode = (typeof surgeryModes)[number]
