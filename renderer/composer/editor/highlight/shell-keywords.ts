/** Words that a shell carries out itself. */
export const shellKeywords: ReadonlySet<string> = new Set(
  `cd echo export local readonly set unset if then else elif fi for in do done while until case esac function return
  exit source exec eval true false`.split(/\s+/),
)
