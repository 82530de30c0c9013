const testPaths = [
  /(?:^|\/)(?:__tests__|__mocks__|__fixtures__|tests?|e2e|specs)\//i,
  /\.(?:test|spec|e2e|stories|story)\.[a-z0-9]+$/i,
  /_test\.(?:go|rs|py|rb|c|cc|cpp|ts|js)$/i,
  /(?:^|\/)test_[^/]*\.py$/i,
  /Tests?\.(?:swift|kt|java|cs|m|mm)$/,
]

/** Whether a file only serves tests, by the habits of many languages. */
export const isTestPath = (path: string): boolean => {
  const plain = path.replaceAll('\\', '/')
  return testPaths.some((pattern) => pattern.test(plain))
}
