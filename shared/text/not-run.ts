/** Begins the output that people see of a call that was refused. The reason follows. */
export const notRun = 'Not run: '
