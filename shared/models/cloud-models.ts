/** The engine's name for the cloud as a provider of models. */
export const cloudProviderId = 'vantrel'

export const defaultCloudModelId = 'google/gemini-4-neon'

const limits = { contextLimit: 1_000_000, outputLimit: 65_536 }

/** The models that the cloud offers. */
export const cloudModelCatalog = [
  { id: defaultCloudModelId, name: 'Gemini 4 Neon', ...limits },
  { id: 'google/gemini-4-carbon', name: 'Gemini 4 Carbon', ...limits },
  { id: 'google/gemini-4-hydrogen', name: 'Gemini 4 Hydrogen', ...limits },
  { id: 'google/gemini-4-argon', name: 'Gemini 4 Argon', ...limits },
  { id: 'google/gemini-3.8-flash', name: 'Gemini 3.8 Flash', ...limits },
] as const
