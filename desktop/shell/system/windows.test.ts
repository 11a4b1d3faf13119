/*
 * Checks the pure helpers of the Windows system: the exact arguments for opening and revealing,
 * and the filling in of variables. No program is started.
 */
import { expect, test } from 'vitest'
import { openingCommand, revealingCommand, withVariables } from './windows'

test('files and addresses are opened as they are called', () => {
  expect(revealingCommand('D:\\Films\\one, two.mp4').args).toEqual(['/select,"D:\\Films\\one, two.mp4"'])
  expect(openingCommand('D:\\Films\\one, two.mp4').args).toEqual(['"D:\\Films\\one, two.mp4"'])
  // The comma and the ampersand must arrive unchanged, without added quotation marks.
  const address = 'https://lumaquill.example/desktop?request=a,b&lang=en'
  expect(openingCommand(address).args).toEqual(['url.dll,FileProtocolHandler', address])
})

test('folders that the member moved are named with variables', () => {
  const env = { USERPROFILE: 'C:\\Users\\mei' }
  expect(withVariables('%USERPROFILE%\\Videos', env)).toBe('C:\\Users\\mei\\Videos')
  // A single percent sign forms no pair, so the text stays.
  expect(withVariables('D:\\100% mine', env)).toBe('D:\\100% mine')
})
