/*
 * Each pair holds an English and a Chinese line that must lead saidIn to the same first wish;
 * undefined marks pairs that ask for nothing.
 */
import { expect, test } from 'vitest'
import { saidIn } from './spokenLine'

test.each([
  ['Ha ha ha!', '哈哈哈！', 'joy'],
  ['My name is Ada', '大家好，我叫陈小雨。', 'name'],
  ['5 minutes a day', '5分钟就能上桌。', 'count'],
  ['Mine costs 2 dollars.', '我的只要十块钱。', 'money'],
  ['it takes two hours', '这样能省下80%的功夫。', 'number'], // recognised speech has no figures
  ['You need 3 eggs and 250 grams of flour.', '你需要3个鸡蛋', 'number'], // a counter would tear it apart
  ['how much is one good breakfast', '为什么没人告诉你', 'question'],
  ['Follow me for the next one.', '关注我，下期再见。', 'call'],
  ['today we make pancakes', '今天我们来做煎饼', 'topic'],
  ['It is the best breakfast in the world!', '太好吃了！', 'shout'],
  ['First the flour, then the milk.', '先放面粉，再放牛奶。', undefined],
  ['how I learned to wait for someone', '我有一个朋友', undefined],
])('"%s" and "%s" ask for the same: %s', (english, chinese, about) => {
  // Only the first wish counts, so order is tested too: "5 minutes a day" matches both count and
  // number, and count comes first.
  expect([english, chinese].map(text => saidIn(text)[0]?.about)).toEqual([about, about])
})
