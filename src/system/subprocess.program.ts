import { spawn } from 'node:child_process'

// Started by the subprocess service on Windows: runs the command line that follows with this
// process's own folder, environment and streams, and ends as it ends.
const [executable = '', ...args] = process.argv.slice(2)
spawn(executable, args, { stdio: 'inherit', windowsHide: true })
  .once('error', (error) => {
    process.stderr.write(`${error.message}\n`)
    process.exitCode = 127
  })
  .once('exit', (exitCode) => {
    process.exitCode = exitCode ?? 1
  })
