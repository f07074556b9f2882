// Started by Git as its credential manager: passes the question on to the application, and the answer back.
import { text } from 'node:stream/consumers'

// The others tell it what to keep or forget, and it keeps nothing.
if (process.argv[2] === 'get') {
  const { GIT_CREDENTIAL_ADDRESS: address = '', GIT_CREDENTIAL_KEY: authorization = '' } = process.env
  const answer = await fetch(address, { method: 'POST', headers: { authorization }, body: await text(process.stdin) })
  if (answer.ok) process.stdout.write(await answer.text())
}
