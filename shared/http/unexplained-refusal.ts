/** What is said of a refused request when its answer doesn't say why. */
export const unexplainedRefusal = (status: number): string => `Request failed (HTTP ${status}).`
