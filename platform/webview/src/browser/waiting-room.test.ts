import { once } from 'node:events'
import net from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { waitingRoom } from './waiting-room.ts'

test('who only connects is sent away, who asks for something may wait', async () => {
  const { port } = new URL(await waitingRoom())
  const connect = async () => {
    const socket = net.connect(Number(port), '127.0.0.1')
    onTestFinished(() => void socket.destroy())
    await once(socket, 'connect')
    return socket
  }
  const guest = await connect()
  guest.write('GET /window HTTP/1.1\r\n\r\n')
  const idle = await connect()
  idle.resume()
  await once(idle, 'close')
  expect(guest.destroyed || guest.readableEnded).toBe(false)
})
