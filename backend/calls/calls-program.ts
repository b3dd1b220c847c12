#!/usr/bin/env node
/** The launcher puts it where the shell looks for the calls program. It inherits the shell's VELMORA_ENVIRONMENT. */
import { readFileSync } from 'node:fs';
import { createEnvironment, type Deployment } from '@core/records';
import { RestClient } from '../device/rest-client';
import { startCallsStub } from './calls-stub';

const environment = createEnvironment(JSON.parse(process.env['VELMORA_ENVIRONMENT'] ?? '{}') as Deployment);
const launchFile = process.argv[process.argv.indexOf('--path') + 1];
const { accessToken } = JSON.parse(readFileSync(launchFile, 'utf8')) as { accessToken: string };

const outcome = await startCallsStub(new RestClient(environment, accessToken), Number(environment.velmoraCallPort));
if (typeof outcome === 'number') process.exit(outcome);
// Lives for as long as the shell does, also when that is killed.
process.stdin.on('end', () => process.exit()).resume();
