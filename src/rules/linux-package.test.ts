/*
 * Checks quoted values, a carriage return, a repeated name and a commented-out line against the
 * package format each should give.
 */
import { expect, it } from 'vitest';
import { linuxPackageFromOsRelease } from './linux-package.ts';

it.each([
  ['ID=linuxmint\nID_LIKE="ubuntu debian"\r\n', 'deb'],
  ['ID=debian\nID="rocky"\nID_LIKE="rhel centos fedora"', 'rpm'],
  ['# ID=debian\nID=arch', 'linux_package'],
])('reads %j as %s', (contents, expected) => {
  expect(linuxPackageFromOsRelease(contents)).toBe(expected);
});
