/*
 * Checks that Departure asks again when a load ends without an answer.
 */
import { expect, test } from 'vitest'
import { Departure } from './departure.ts'
import { toBrowser } from './private-address.ts'

test('a page that was just asked for a file is asked again whether it may close', async () => {
  const asks = (overtaken: number, answer = true) => {
    const departure = new Departure()
    let loads = 0
    return departure.ask(async (url) => {
      loads += 1
      if (loads <= overtaken) return
      departure.permission = Promise.resolve(answer)
      await departure.allows(toBrowser(url))
    })
  }
  // The values count the loads that are overtaken: one leaves room for a second try, while 100
  // exceed the five attempts and yield false.
  expect([await asks(0), await asks(1), await asks(1, false), await asks(100)]).toEqual([true, true, false, false])
})
