declare module 'commonmark-spec' {
  /** What a text in markdown gives. In both, an arrow stands for a tab. */
  export const tests: ReadonlyArray<{ readonly number: number; readonly markdown: string; readonly html: string }>
}
