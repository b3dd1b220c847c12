/*
 * Pins down the panning arithmetic without a browser: the scale, the pointer's reach, the wheel's
 * offset and the glide.
 */
import { afterFrame, afterPointerMove, afterWheel, CENTRED, imageScaleOf, normalizePointer, panLimit } from './pan';

test.each([
  [800, 800, 2],
  [3000, 1000, 2],
  [1000, 3000, 3],
  [0, 0, 2],
])('a picture of %i by %i is magnified %i times', (width, height, scale) => expect(imageScaleOf(width, height)).toBe(scale));

test.each([
  [0, 300],
  [120, 300],
  [310, 150],
  [500, 0],
  [880, -300],
  [1200, -300],
])('the pointer at %i of 1000 pans to %i', (position, target) => {
  // The limit is (1600 - 1000) / 2 = 300 and the margin 120. Position 310 gives 2 * 190 / 760 - 1
  // = -0.5, hence a target of 150.
  expect(afterPointerMove(CENTRED, normalizePointer(position, 1000), panLimit(1600, 1000)).target).toBeCloseTo(target);
});

test('a picture that fits never moves', () => {
  expect(afterWheel(afterPointerMove(CENTRED, 1, panLimit(900, 1000)), 100, 0)).toEqual(CENTRED);
});

test('the pointer goes on from where the wheel has led, and still reaches both edges', () => {
  const turned = afterWheel(CENTRED, 100, 300);
  expect(turned.translate).toBe(-50);
  expect(afterPointerMove(turned, 0, 300).target).toBe(-50);
  // The wheel left an offset of -50, so the pointer's range widens to 350: 350 - 50 = 300, and
  // -350 - 50 = -400 is cut to -300.
  expect([-1, 1].map((side) => afterPointerMove(turned, side, 300).target)).toEqual([300, -300]);
  expect(afterWheel(turned, 5000, 300).translate).toBe(-300);
});

test('the picture glides to its target and comes to rest on it', () => {
  let pan = afterFrame(afterPointerMove(CENTRED, -1, 100));
  expect(pan.translate).toBe(18);
  for (let frame = 0; frame < 30; frame++) pan = afterFrame(pan);
  expect(pan.translate).toBe(100);
});
