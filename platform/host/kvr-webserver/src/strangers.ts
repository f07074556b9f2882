import type { Server, ServerResponse } from 'node:http'
import type { Socket } from 'node:net'

/** Anybody on this machine can connect, and each connection takes one of the files that this process may open. */
const MOST_CONNECTIONS = 200

/** Who has asked for nothing yet or was refused makes way for others, so that a page always gets in. */
export function boundStrangers(server: Server): void {
  const answers = new Map<Socket, ServerResponse | undefined>()
  server.on('connection', (socket) => {
    answers.set(socket, undefined)
    socket.once('close', () => answers.delete(socket))
    if (answers.size <= MOST_CONNECTIONS) return
    const [stranger] = answers.entries().find(([, answer]) => !answer || answer.statusCode >= 400) ?? []
    if (!stranger) return
    answers.delete(stranger)
    stranger.destroy()
  })
  server.on('request', ({ socket }, answer) => void answers.set(socket, answer))
  server.on('upgrade', ({ socket }) => void answers.delete(socket))
}
