/*
 * Answers the page's database requests from one AppDatabase inside the worker.
 */
import { serve } from '../channel/serve';
import { AppDatabase } from './app-database';
import { createDbServer } from './operations';

serve(self, createDbServer(new AppDatabase()));
