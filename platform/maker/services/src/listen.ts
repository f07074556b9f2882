import type { AddressInfo, Server } from 'node:net'

/** Lets the programs of this machine in. Answers the port: another one when the wanted one is taken. */
export async function listen(server: Server, port = 0): Promise<number> {
  await new Promise<void>((resolve, reject) => {
    const fail = (cause: NodeJS.ErrnoException) => {
      if (port && cause.code === 'EADDRINUSE') server.once('error', reject).listen(0, '127.0.0.1')
      else reject(cause)
    }
    server.once('error', fail).once('listening', resolve).listen(port, '127.0.0.1')
  })
  return (server.address() as AddressInfo).port
}
