// Comes before anything that starts a program: Windows would look for it in the open folder first, which can bring its own.
process.env.NoDefaultCurrentDirectoryInExePath = '1'
