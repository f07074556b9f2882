// Started by Git as its credential manager: passes the question on to the application, and the answer back.
import { text } from 'node:stream/consumers'

// The others tell it what to keep or forget, and it keeps nothing.
if (process.argv[2] === 'get') {
  const answer = await fetch(process.env.GIT_CREDENTIAL_ADDRESS!, { method: 'POST', body: await text(process.stdin) })
  if (answer.ok) process.stdout.write(await answer.text())
}
