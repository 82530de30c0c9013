/** Tools by which models hand tasks to other coding agents on this computer: `external_agents.delegate_claude`. */
export const EXTERNAL_AGENTS = 'external_agents'
