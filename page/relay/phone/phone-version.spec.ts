import { TestBed } from '@angular/core/testing';
import { PhoneVersion } from './phone-version';

afterEach(() => localStorage.clear());

it.each([
  ['android_2.10.0', true],
  ['android_2.4.41', false],
  ['ios_2.4.42', false],
  ['ios_2.4.44', true],
  [undefined, false],
])('judges the phone version %s', (mobileAppVersion, isCompatible) => {
  const version = TestBed.inject(PhoneVersion);
  version.velmoraJson.set({ android_min_version: '2.4.42', ios_min_version: '2.4.44' });
  expect(version.callVersionCompatibilityCheck({ mobileAppVersion })).toBe(isCompatible);
});
