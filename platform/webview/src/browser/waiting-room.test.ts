import { once } from 'node:events'
import net from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { placeToWait } from './waiting-room.ts'

test('a window may wait, however many others come and whatever they say', async () => {
  const { port, pathname } = new URL(await placeToWait('window'))
  const connect = async (words = '') => {
    const socket = net.connect(Number(port), '127.0.0.1')
    onTestFinished(() => void socket.destroy())
    socket.on('error', () => undefined)
    socket.resume()
    const closed = once(socket, 'close')
    await once(socket, 'connect')
    if (words) socket.write(words)
    return { socket, closed }
  }
  const silent = await Promise.all(Array.from({ length: 300 }, () => connect()))
  const request = `GET ${pathname} HTTP/1.1\r\n\r\n`
  const window = await connect(request)
  const others = [await connect('x'), await connect('GET /other HTTP/1.1\r\n\r\n'), await connect(request)]
  await Promise.all([...silent, ...others].map(({ closed }) => closed))
  expect(window.socket.destroyed).toBe(false)
})
