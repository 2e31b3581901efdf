import { expect, it } from 'vitest';
import { correlatedError, errorDetails } from '../../src/platform/correlated-error.ts';

it("describes any thrown value, under the error's own code and reference where it has them", () => {
  const error = correlatedError('print.offline', 'No answer');
  expect(errorDetails(error, 'unknown')).toEqual({
    code: 'print.offline',
    correlationId: error.correlationId,
    message: 'No answer',
  });
  expect(errorDetails(404, 'unknown')).toEqual({
    code: 'unknown',
    correlationId: expect.stringMatching(/^[0-9a-f-]{36}$/),
    message: '404',
  });
});
